import { createContext, use } from 'react';
import styles from './RechargeLink.module.css';
import type { MessageReason } from './Tone';

interface RechargePlace {
  label: string;
  open(): void;
}

/** Where the user can do something about missing points. Without a provider, messages have no link. */
export const RechargeContext = createContext<RechargePlace | null>(null);

const OUT_OF_POINTS = /(?:余额|额度|点数|积分)不足/;

/** Only the main account can raise a sub-account's limit. */
const NEEDS_MAIN_ACCOUNT = /联系主账号/;

interface RechargeLinkProps {
  /** Of the message that it follows. */
  reason?: MessageReason;
  /** For messages without a reason. */
  message?: string;
}

/** Follows a message, and shows nothing unless the points don't suffice. */
export function RechargeLink({ reason, message = '' }: RechargeLinkProps) {
  const place = use(RechargeContext);
  const isShort = OUT_OF_POINTS.test(message) && !NEEDS_MAIN_ACCOUNT.test(message);
  if (!place || !(reason ? reason === 'points' : isShort)) return null;
  return (
    <button type="button" className={styles.link} onClick={place.open}>
      {place.label}
    </button>
  );
}
