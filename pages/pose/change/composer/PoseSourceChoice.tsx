import { ChevronRight, PersonStanding } from 'lucide-react';
import { Button } from '../../../ui/Button';
import { Picture } from '../../../ui/Picture';
import { SegmentedControl } from '../../../ui/SegmentedControl';
import { selectedPose } from '../library/poseLibraryView';
import type { PoseFormProps } from '../PoseFormProps';
import { chosenPoseSources, frozenPlan } from '../store/poseDraft';
import { MAX_POSE_SELECTION, poseSourceKey } from '../submit/poseSources';
import styles from './PoseComposer.module.css';

/** Image mode: the confirmed poses, and the way to the library. */
export function ChosenPoses({ workspace, state }: PoseFormProps) {
  const isFrozen = frozenPlan(state) !== null;
  const keys = chosenPoseSources(state).map(poseSourceKey);
  return (
    <section aria-label="姿势来源" data-field="poses">
      <h2 className={styles.head}>姿势来源</h2>
      {keys.length === 0 && <p className={styles.hint}>以图模式请在下方选择每张成品的姿势来源。</p>}
      <Button
        wide
        icon={PersonStanding}
        className={styles.opener}
        disabled={isFrozen || state.busy || !state.active}
        onClick={workspace.library.openPoseLibrary}
      >
        {isFrozen ? '本批姿势已冻结' : '打开姿势库'}
        <small>
          {keys.length}/{MAX_POSE_SELECTION}
        </small>
        <ChevronRight aria-hidden />
      </Button>
      {keys.length > 0 && (
        <ul className={styles.thumbnails} aria-label="已选姿势缩略图">
          {keys.slice(0, 5).map((key, index) => {
            const { title, previewUrl } = selectedPose(state, key, index);
            return (
              <li key={key} title={title}>
                <Picture src={previewUrl} alt={title} ratio="3 / 4">
                  {!previewUrl && index + 1}
                </Picture>
              </li>
            );
          })}
        </ul>
      )}
    </section>
  );
}

/** Smart mode: where the poses are drawn from. */
export function SmartSourceChoice({ workspace, state: { smartSource, busy } }: PoseFormProps) {
  return (
    <section aria-label="智能姿势来源" data-field="poses">
      <h2 className={styles.head}>姿势来源</h2>
      <p className={styles.hint}>生成前会从所选来源随机抽取不同素材，无需填写提示词。</p>
      <div className={styles.row}>
        <div className={styles.segments}>
          <SegmentedControl
            label="智能姿势来源选择"
            value={smartSource}
            options={[
              { value: 'system', label: '系统模板', disabled: busy },
              { value: 'mine', label: '我的上传', disabled: busy },
            ]}
            onChange={workspace.form.changeSmartSource}
          />
        </div>
        <Button disabled={busy} onClick={workspace.library.openPoseLibrary}>
          {smartSource === 'system' ? '查看系统姿势' : '管理我的姿势'}
        </Button>
      </div>
      <p className={styles.note}>从所选来源随机抽取不同素材，每张单独生成。</p>
    </section>
  );
}
