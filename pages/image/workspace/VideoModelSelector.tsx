import type { PageKey } from '../../../contracts/values/pages';
import { videoModelOptions } from '../../../contracts/video/videoFormOptions';
import { SegmentedControl } from '../../ui/SegmentedControl';
import styles from './WorkspacePanels.module.css';

interface VideoModelSelectorProps {
  page: PageKey;
  value: string;
  onChange: (model: string) => void;
}

export function VideoModelSelector({ page, value, onChange }: VideoModelSelectorProps) {
  if (page !== 'video') return null;
  return (
    <div className={styles.group}>
      <h3>
        视频模型 <small>Fast 默认8秒</small>
      </h3>
      <SegmentedControl label="视频模型" options={videoModelOptions} value={value} onChange={onChange} />
      <p className={styles.note}>仅开放极速规格，普通/Pro 规格不显示</p>
    </div>
  );
}
