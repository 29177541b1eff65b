import { useSelector } from '../../base/useSelector';
import { useWhileShort } from '../../forms/price/useWhileShort';
import { RechargeLink } from '../../ui/RechargeLink';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import { designerStatusLabel, designerStatusTone, hasSucceeded } from '../state/designerPhase';
import type { SetDesigner } from '../state/SetDesigner';
import styles from './SetStatus.module.css';

/** The page's status line. */
export function SetStatus({ designer }: { designer: SetDesigner }) {
  const { phase, statusLine, statusReason, quoteFailure, analysisNotice } = useSelector(
    designer.store,
    ({ phase, statusLine, statusReason, quoteFailure, analysisNotice }) => ({
      phase,
      statusLine,
      statusReason,
      quoteFailure,
      analysisNotice,
    }),
  );
  const label = designerStatusLabel(phase);
  const tone = designerStatusTone(phase);
  const said = useWhileShort({ text: statusLine, tone, reason: statusReason });
  const failure = useWhileShort(quoteFailure);
  // Many texts begin with the chip's word.
  const text = said.text.replace(new RegExp(`^${label}(?:，|$)`), '');
  return (
    <div>
      <StatusLine message={failure} className={styles.failure} />
      <StatusLine message={analysisNotice} className={styles.failure} />
      {/* `announce` tells how requests go on. */}
      <div role={tone === 'working' || hasSucceeded(phase) ? undefined : 'status'}>
        {said.text && (
          <p className={styles.line}>
            <StatusChip bare label={label} tone={tone} />
            {text && <span>{text}</span>}
            <RechargeLink reason={said.reason} />
          </p>
        )}
      </div>
    </div>
  );
}
