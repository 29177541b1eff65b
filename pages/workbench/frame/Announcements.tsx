import { announcements } from '../../base/announce';
import { useSelector } from '../../base/useSelector';
import hidden from '../../ui/HiddenHeading.module.css';

/** The window's live region for orders. `aria-live` also keeps it readable while a dialog is open. */
export function Announcements() {
  const texts = useSelector(announcements());
  return (
    <div className={hidden.hidden} role="log" aria-live="polite" aria-label="任务动态">
      {texts.map(({ id, text }) => (
        <p key={id}>{text}</p>
      ))}
    </div>
  );
}
