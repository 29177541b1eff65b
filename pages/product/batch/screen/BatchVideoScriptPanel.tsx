import { LabeledSelectField } from '../../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../../ui/LabeledTextareaField';
import { SectionHeader } from '../../../ui/SectionHeader';
import { plainOptions } from '../../../ui/selectOptions';
import type { BatchDraft } from '../batchDraft';
import { MAX_VIDEO_TASKS } from '../batchVideo';
import { scriptSlots } from '../planBatchLines';
import styles from './BatchPage.module.css';

const COUNTS = Array.from({ length: MAX_VIDEO_TASKS }, (_, index) => String(index + 1));

interface BatchVideoScriptPanelProps {
  draft: BatchDraft;
  onChange: (changes: Partial<BatchDraft>) => void;
}

export function BatchVideoScriptPanel({ draft, onChange }: BatchVideoScriptPanelProps) {
  const changeScript = (index: number, text: string) => {
    const length = Math.max(draft.videoScripts.length, index + 1);
    const videoScripts = Array.from({ length }, (_, at) => draft.videoScripts[at] ?? '');
    videoScripts[index] = text;
    onChange({ videoScripts });
  };
  return (
    <section className={styles.band}>
      <SectionHeader
        title="视频脚本任务"
        subtitle="选择要生成的视频数量，并为每个视频填写独立脚本文案。"
        right={
          <div className={styles.count}>
            <LabeledSelectField
              label="任务数量"
              value={draft.videoTaskCount}
              options={plainOptions(COUNTS)}
              onChange={(count) => onChange({ videoTaskCount: Number(count) })}
            />
          </div>
        }
      />
      <div className={styles.scripts} data-field="script">
        {scriptSlots(draft).map(({ name, text }, index) => (
          <LabeledTextareaField
            key={name}
            label={name}
            tag={text.trim() ? '已填写脚本' : '等待填写'}
            rows={3}
            value={text}
            placeholder="填写这个视频的脚本文案，例如开场、动作、镜头、卖点和结尾方式"
            onChange={(script) => changeScript(index, script)}
          />
        ))}
      </div>
    </section>
  );
}
