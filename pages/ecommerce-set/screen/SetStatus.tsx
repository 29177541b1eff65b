import { useSelector } from '../../base/useSelector';
import { RechargeLink } from '../../ui/RechargeLink';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import { designerStatusLabel, designerStatusTone } from '../state/designerPhase';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { Note } from './Note';
import styles from './SetStatus.module.css';

interface SetStatusProps {
  designer: SetDesigner;
  warningsOf: (state: SetDesignerState) => string[];
}

/** The form's warnings and the page's status line. */
export function SetStatus({ designer, warningsOf }: SetStatusProps) {
  const warnings = useSelector(designer.store, warningsOf);
  const { phase, statusLine, statusReason, quoteFailure } = useSelector(
    designer.store,
    ({ phase, statusLine, statusReason, quoteFailure }) => ({
      phase,
      statusLine,
      statusReason,
      quoteFailure,
    }),
  );
  const label = designerStatusLabel(phase);
  const tone = designerStatusTone(phase);
  // Many texts begin with the chip's word.
  const text = statusLine.replace(new RegExp(`^${label}(?:，|$)`), '');
  return (
    <div>
      {warnings.map((warning) => (
        <Note key={warning} tone="warning">
          {warning}
        </Note>
      ))}
      <StatusLine message={quoteFailure} className={styles.failure} />
      {/* `announce` tells how requests go on. */}
      <div role={tone === 'working' || tone === 'success' ? undefined : 'status'}>
        {statusLine && (
          <p className={styles.line}>
            <StatusChip bare label={label} tone={tone} />
            {text && <span>{text}</span>}
            <RechargeLink reason={statusReason} />
          </p>
        )}
      </div>
    </div>
  );
}
