import { useSelector } from '../../base/useSelector';
import { StatusLine } from '../../ui/StatusLine';
import { noMessage } from '../../ui/Tone';
import styles from './SubaccountManager.module.css';
import type { MessagePlace, Subaccounts } from './Subaccounts';

/** The outcome of the last change, if it belongs in this place. */
export function SubaccountMessage({ subaccounts, place }: { subaccounts: Subaccounts; place: MessagePlace }) {
  const message = useSelector(subaccounts, (state) => state.message);
  return <StatusLine message={message.place === place ? message : noMessage} className={styles.message} />;
}
