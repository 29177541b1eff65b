import { useState } from 'react';
import type { CanvasSize } from '../../../contracts/canvas/CanvasDocument';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { ProgressBar } from '../../ui/ProgressBar';
import { SegmentedControl } from '../../ui/SegmentedControl';
import { DEFAULT_CRF } from '../ExportPlan';
import { type ExportSettings, exportSummary, outputSize } from './exportSettings';
import styles from './VideoExportPanel.module.css';

interface VideoExportPanelProps {
  source: CanvasSize;
  sourceFps: number;
  /** The length of what the export renders. */
  durationUs: number;
  /** 0 to 100 while an export runs. */
  percent: number | null;
  onExport(settings: ExportSettings): void;
}

const LONGEST_SIDES = { 原始: Infinity, '1080p': 1920, '720p': 1280, '480p': 854 };
const FRAME_RATES = { 24: 24, 25: 25, 30: 30, 60: 60 };
const QUALITIES = { 高画质: 18, 标准: DEFAULT_CRF, 小体积: 28 };

export function VideoExportPanel({
  source,
  sourceFps,
  durationUs,
  percent,
  onExport,
}: VideoExportPanelProps) {
  const [longestSide, setLongestSide] = useState(Infinity);
  const [fps, setFps] = useState(sourceFps);
  const [crf, setCrf] = useState(DEFAULT_CRF);
  const [includeAudio, setIncludeAudio] = useState(true);
  const settings = { ...outputSize(source, longestSide), fps, crf, includeAudio };
  const exporting = percent !== null;

  const choice = (
    label: string,
    values: Record<string, number>,
    value: number,
    set: (next: number) => void,
  ) => (
    <div className={styles.choice}>
      {label}
      <SegmentedControl
        label={label}
        options={Object.entries(values).map(([name, each]) => ({
          label: name,
          value: String(each),
          disabled: exporting,
        }))}
        value={String(value)}
        onChange={(next) => set(Number(next))}
      />
    </div>
  );

  return (
    <div className={styles.panel}>
      {exporting && <ProgressBar label="导出进度" value={percent} />}
      {choice('分辨率', LONGEST_SIDES, longestSide, setLongestSide)}
      {choice('帧率', FRAME_RATES, fps, setFps)}
      {choice('画质', QUALITIES, crf, setCrf)}
      <Checkbox checked={includeAudio} disabled={exporting} onChange={setIncludeAudio}>
        保留音轨
      </Checkbox>
      <span className={styles.summary}>{exportSummary(settings, durationUs)}</span>
      <Button
        look="strong"
        size="large"
        busy={exporting}
        busyText={`导出中 ${percent ?? 100}%`}
        onClick={() => onExport(settings)}
      >
        开始导出
      </Button>
    </div>
  );
}
