import { X } from 'lucide-react';
import { useState } from 'react';
import type { AccountSession } from '../api/AccountSession';
import { Logo } from '../ui/Logo';
import { StatusLine } from '../ui/StatusLine';
import type { Message } from '../ui/Tone';
import styles from './AuthShell.module.css';
import { ForgotForm } from './ForgotForm';
import { LoginForm } from './LoginForm';
import { RegisterCard } from './RegisterCard';
import type { AuthScreen, AuthView } from './Shell';
import { drawsWindowButtons } from './WindowButtons';

/** What each view of the sign-in screen gets. */
export interface AuthFormProps {
  phone: string;
  onNotice: (notice: Message) => void;
  /** The text of the account field goes along, for what the next view fills in. */
  onSwitch: (view: AuthView, phone?: string) => void;
}

interface AuthShellProps extends AuthScreen, Pick<AuthFormProps, 'onSwitch'> {
  onEnter: (session: AccountSession) => void;
}

/** The first screen: signs in, or leads to the account's web pages. */
export function AuthShell({ view, phone, notice: firstNotice, onSwitch, onEnter }: AuthShellProps) {
  const [notice, setNotice] = useState(firstNotice);
  const form = { phone, onNotice: setNotice, onSwitch };
  return (
    <main className={styles.screen}>
      <div className={styles.picture}>
        <img src="showcase/v6/hero.jpg" alt="" draggable={false} />
      </div>
      {drawsWindowButtons() && (
        <button type="button" className={styles.quit} aria-label="退出" onClick={() => orvanta.closeWindow()}>
          <X aria-hidden />
        </button>
      )}
      <div className={styles.content}>
        <header className={styles.brand}>
          <Logo size={48} />
          <div>
            <h1>Orvanta</h1>
            <p>AI 图片 / 视频生成工作台</p>
          </div>
        </header>
        <div className={styles.notice}>
          <StatusLine message={notice.text} tone={notice.tone} />
        </div>
        {view === 'login' && <LoginForm {...form} onEnter={onEnter} />}
        {view === 'register' && <RegisterCard {...form} />}
        {view === 'forgot' && <ForgotForm {...form} />}
      </div>
    </main>
  );
}
