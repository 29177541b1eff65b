import { imageSetModeLabel, SET_MODES } from '../../../contracts/ecommerce-set/setModes';
import { useSelector } from '../../base/useSelector';
import { SegmentedControl } from '../../ui/SegmentedControl';
import { changeSetMode } from '../form/formActions';
import type { SetDesigner } from '../state/SetDesigner';
import { pageBusy } from '../state/setFormStatus';
import { SetAnalysis } from './SetAnalysis';
import styles from './SetControls.module.css';
import { SetGeneration } from './SetGeneration';
import { SetNotes } from './SetNotes';
import { SetReferences } from './SetReferences';
import { SetSettings } from './SetSettings';

export function SetControls({ designer }: { designer: SetDesigner }) {
  const [mode, isBusy] = useSelector(designer.store, (state) => [state.mode, pageBusy(state)] as const);
  return (
    <section className={styles.controls} aria-label="套图设置" data-area="form">
      <div className={styles.form}>
        <SegmentedControl
          label="套图类型"
          value={mode}
          options={SET_MODES.map((value) => ({ value, label: imageSetModeLabel(value), disabled: isBusy }))}
          onChange={(value) => changeSetMode(designer, value)}
        />
        <SetReferences designer={designer} />
        <SetNotes designer={designer} />
        <SetAnalysis designer={designer} />
        <SetSettings designer={designer} />
      </div>
      <SetGeneration designer={designer} />
    </section>
  );
}
