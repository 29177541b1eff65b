import { createContext, use } from 'react';
import styles from './RechargeLink.module.css';
import type { MessageReason } from './Tone';

interface RechargePlace {
  label: string;
  open(): void;
}

/** Where the user can do something about missing points. Without a provider, messages have no link. */
export const RechargeContext = createContext<RechargePlace | null>(null);

/** Follows a message, and shows nothing unless the points don't suffice. */
export function RechargeLink({ reason }: { reason?: MessageReason }) {
  const place = use(RechargeContext);
  if (!place || reason !== 'points') return null;
  return (
    <button type="button" className={styles.link} onClick={place.open}>
      {place.label}
    </button>
  );
}
