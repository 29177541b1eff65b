import { POSE_CHANGE_MODES } from '../../../../contracts/pose/PoseTask';
import { Button } from '../../../ui/Button';
import { classNames } from '../../../ui/classNames';
import { SegmentedControl } from '../../../ui/SegmentedControl';
import type { PoseFormProps } from '../PoseFormProps';
import styles from './PoseComposer.module.css';

const SUFFIXES = {
  available: '',
  checking: '（检查中）',
  unavailable: '（暂未开放）',
  error: '（暂不可用）',
};

export function PoseModeBar({ workspace, state }: PoseFormProps) {
  const { mode, availability, busy } = state;
  const states = Object.values(availability);
  const canCheckAgain = state.active && (states.includes('unavailable') || states.includes('error'));
  return (
    <section aria-label="换姿模式">
      <h2 className={styles.head}>换姿模式</h2>
      <div
        className={classNames(styles.segments, states.some((each) => each !== 'available') && styles.tight)}
      >
        <SegmentedControl
          label="换姿模式"
          value={mode}
          options={POSE_CHANGE_MODES.map(({ id, label }) => ({
            value: id,
            label: label + SUFFIXES[availability[id]],
            disabled: busy || availability[id] !== 'available',
          }))}
          onChange={workspace.setMode}
        />
      </div>
      {mode === 'image' && (
        <div className={styles.labelled}>
          <span>模特图来源</span>
          <div className={styles.segments}>
            <SegmentedControl
              label="模特图来源"
              value={state.folderMode ? 'folder' : 'single'}
              options={[
                { value: 'single', label: '单张模特图', disabled: busy },
                { value: 'folder', label: '文件夹批量', disabled: busy },
              ]}
              onChange={(source) => workspace.form.setFolderMode(source === 'folder')}
            />
          </div>
        </div>
      )}
      {canCheckAgain && (
        <Button size="small" className={styles.below} disabled={busy} onClick={workspace.form.checkPoseModes}>
          重新检查模式
        </Button>
      )}
    </section>
  );
}
