import { useSelector } from '../../base/useSelector';
import { RechargeLink } from '../../ui/RechargeLink';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import { designerStatusLabel, designerStatusTone } from '../state/designerPhase';
import type { SetDesigner } from '../state/SetDesigner';
import styles from './SetStatus.module.css';

/** The page's status line. */
export function SetStatus({ designer }: { designer: SetDesigner }) {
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
