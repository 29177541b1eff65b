import { useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { Button } from '../../ui/Button';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import { SECOND_US } from '../ExportPlan';
import { type RetakeRange, secondsText } from './EditorProject';
import styles from './SegmentRetakeInspector.module.css';

interface SegmentRetakeInspectorProps {
  durationUs: number;
  onGenerate(range: RetakeRange, prompt: string): Promise<unknown>;
  onReplace(range: RetakeRange): void;
}

const MAX_PROMPT = 2000;
const QUICK_US = 5 * SECOND_US;

function lengthWarning({ startUs, endUs }: RetakeRange): string {
  if (endUs - startUs < 2 * SECOND_US) return '片段太短，至少 2 秒';
  return endUs - startUs > 30 * SECOND_US ? '片段太长，最多 30 秒' : '';
}

/** Picks a range of the video and has it generated again from a description. */
export function SegmentRetakeInspector({ durationUs, onGenerate, onReplace }: SegmentRetakeInspectorProps) {
  const [range, setRange] = useState<RetakeRange | null>(null);
  const [prompt, setPrompt] = useState('');
  const [generating, setGenerating] = useState(false);
  const [error, setError] = useState('');
  const warning = range ? lengthWarning(range) : '';
  const quickRanges = {
    '前 5s': { startUs: 0, endUs: Math.min(QUICK_US, durationUs) },
    整段: { startUs: 0, endUs: durationUs },
    '后 5s': { startUs: Math.max(0, durationUs - QUICK_US), endUs: durationUs },
  };

  async function generate(): Promise<void> {
    if (!range) return;
    setGenerating(true);
    setError('');
    try {
      await onGenerate(range, prompt.trim());
      onReplace(range);
    } catch (failure) {
      setError(failureMessage(failure, '重拍失败').text);
    }
    setGenerating(false);
  }

  const timeField = (label: string, name: keyof RetakeRange, current: RetakeRange) => (
    <LabeledInputField
      label={label}
      type="number"
      align="end"
      min={0}
      max={durationUs / SECOND_US}
      step={0.1}
      disabled={generating}
      value={Number(secondsText(current[name]))}
      onChange={(text) =>
        setRange({
          ...current,
          [name]: Math.min(durationUs, Math.max(0, Math.round(Number(text) * SECOND_US))),
        })
      }
    />
  );

  return (
    <section className={styles.panel} aria-label="视频片段重拍">
      <div className={styles.row}>
        <b>重拍区间</b>
        {range && timeField('重拍起点（秒）', 'startUs', range)}
        {range && timeField('重拍终点（秒）', 'endUs', range)}
        <span>{range ? `${secondsText(range.endUs - range.startUs)}s` : '点击选择需要重拍的片段'}</span>
        {Object.entries(quickRanges).map(([label, quick]) => (
          <Button key={label} size="small" disabled={generating} onClick={() => setRange(quick)}>
            {label}
          </Button>
        ))}
        <Button
          className={styles.end}
          disabled={!range || warning !== '' || !prompt.trim()}
          busy={generating}
          busyText="生成中…"
          onClick={generate}
        >
          重新生成这段
        </Button>
      </div>
      <textarea
        aria-label="重拍提示词"
        placeholder="描述这一段要拍成什么样：动作、景别、光线、节奏"
        rows={2}
        maxLength={MAX_PROMPT}
        disabled={generating}
        value={prompt}
        onChange={(event) => setPrompt(event.currentTarget.value)}
      />
      <div className={styles.row}>
        <StatusLine
          message={warning || '区间 2–30 秒；未选区间时不能重拍'}
          tone={warning ? 'warning' : 'neutral'}
        />
        <StatusLine message={error} tone="error" />
        {generating && <StatusChip label="正在重拍" tone="working" />}
        <span className={styles.end}>
          {prompt.length}/{MAX_PROMPT}
        </span>
      </div>
    </section>
  );
}
