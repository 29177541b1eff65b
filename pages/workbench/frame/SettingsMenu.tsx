import { LogOut, Settings } from 'lucide-react';
import { type FocusEvent, useRef, useState } from 'react';
import styles from './SettingsMenu.module.css';
import { TopBarButton } from './TopBarButton';
import bar from './TopBarButton.module.css';

const entries = [
  { label: '工单中心', page: 'tickets' },
  { label: '消耗日志', page: 'points' },
  { label: '外部 Agent', page: 'agent_access' },
  { label: '账号安全', page: 'account' },
  { label: '帮助中心', page: 'guide' },
] as const;

interface SettingsMenuProps {
  ticketReplyNotice: boolean;
  onNavigate: (page: string) => void;
  onLogout: () => void;
}

/** Opens on hover and on a press. The arrow keys lead from the button to the entries. */
export function SettingsMenu({ ticketReplyNotice, onNavigate, onLogout }: SettingsMenuProps) {
  const place = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState(false);
  const leave = (event: FocusEvent) => {
    if (!place.current?.contains(event.relatedTarget)) setOpen(false);
  };
  const close = () => {
    // Before the entries disappear, and the focus with them.
    if (place.current?.contains(document.activeElement)) place.current.querySelector('button')?.focus();
    setOpen(false);
  };
  const choose = (action: () => void) => {
    close();
    action();
  };
  const dot = ticketReplyNotice && <span className={bar.dot} role="img" aria-label="工单有新回复" />;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only watches the pointer and the keys inside
    <div
      ref={place}
      className={styles.place}
      data-one-stop
      onPointerEnter={() => setOpen(true)}
      onPointerLeave={() => setOpen(false)}
      onBlur={leave}
      onKeyDown={(event) => {
        if (event.key === 'Escape') close();
      }}
    >
      <TopBarButton
        icon={Settings}
        label="设置菜单"
        tooltip=""
        aria-expanded={open}
        onClick={() => setOpen(true)}
      >
        {dot}
      </TopBarButton>
      {open && (
        <ul className={styles.menu}>
          {entries.map(({ label, page }) => (
            <li key={page}>
              <button type="button" onClick={() => choose(() => onNavigate(page))}>
                {label}
                {page === 'tickets' && dot}
              </button>
            </li>
          ))}
          <li className={styles.last}>
            <button type="button" onClick={() => choose(onLogout)}>
              <LogOut aria-hidden />
              退出
            </button>
          </li>
        </ul>
      )}
    </div>
  );
}
