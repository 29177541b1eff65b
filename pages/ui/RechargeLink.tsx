import { createContext, use } from 'react';
import styles from './RechargeLink.module.css';

interface RechargePlace {
  label: string;
  open(): void;
}

/** Where the user can do something about missing points. Without a provider, messages have no link. */
export const RechargeContext = createContext<RechargePlace | null>(null);

const OUT_OF_POINTS = /(?:余额|额度|点数|积分)不足/;

/** Only the main account can raise a sub-account's limit. */
const NEEDS_MAIN_ACCOUNT = /联系主账号/;

/** Follows a message, and shows nothing unless that says that the points don't suffice. */
export function RechargeLink({ message }: { message: string }) {
  const place = use(RechargeContext);
  if (!place || !OUT_OF_POINTS.test(message) || NEEDS_MAIN_ACCOUNT.test(message)) return null;
  return (
    <button type="button" className={styles.link} onClick={place.open}>
      {place.label}
    </button>
  );
}
