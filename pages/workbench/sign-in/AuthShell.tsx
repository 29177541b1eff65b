import { X } from 'lucide-react';
import { useState } from 'react';
import type { AccountSession } from '../../api/AccountSession';
import { API_BASE_URL } from '../../api/transport/pageRoute';
import { classNames } from '../../ui/classNames';
import { Logo } from '../../ui/Logo';
import { Picture } from '../../ui/Picture';
import { StatusLine } from '../../ui/StatusLine';
import type { Message } from '../../ui/Tone';
import type { AuthScreen, AuthView } from '../RootStore';
import { drawsWindowButtons } from '../WindowButtons';
import styles from './AuthShell.module.css';
import { ForgotForm } from './ForgotForm';
import { LoginForm } from './LoginForm';
import { openOrdersWarning } from './openOrdersNote';
import { RegisterCard } from './RegisterCard';

/** Shown while no service address is configured, since nothing on this screen works without one. */
const noService: Message = { text: '未设置服务地址，无法登录。请联系软件提供方。', tone: 'error' };

/** What each view of the sign-in screen gets. */
export interface AuthFormProps {
  phone: string;
  onNotice: (notice: Message) => void;
}

interface AuthShellProps extends AuthScreen {
  /** `phone` carries the account field's text to the next view. */
  onSwitch: (view: AuthView, phone?: string) => void;
  onEnter: (session: AccountSession) => Promise<void>;
}

/** The first screen: signs in, or leads to the account's web pages. */
export function AuthShell(props: AuthShellProps) {
  return (
    <main className={styles.screen}>
      <Picture
        atOnce
        src="showcase/v6/hero-640.jpg"
        // Decoding the large one would delay the first frame.
        srcSet="showcase/v6/hero-640.jpg, showcase/v6/hero.jpg 2x"
        alt=""
        className={styles.picture}
      />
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
        <AuthForm key={`${props.view}:${props.phone}:${props.notice.text}`} {...props} />
      </div>
    </main>
  );
}

/** The message and the form of one view. Each change of the inputs starts it anew. */
function AuthForm({ view, phone, notice: firstNotice, onSwitch, onEnter }: AuthShellProps) {
  const [notice, setNotice] = useState(API_BASE_URL ? firstNotice : noService);
  const [said, setSaid] = useState(Boolean(notice.text));
  const [warning] = useState(openOrdersWarning);
  const say = (next: Message) => {
    if (!API_BASE_URL) return;
    setNotice(next);
    // Keep the message's space reserved, or the layout would jump with every attempt.
    if (next.text) setSaid(true);
  };
  const form = { phone, onNotice: say };
  return (
    <>
      <div className={classNames(said && styles.notice)}>
        <StatusLine message={notice} />
      </div>
      {view === 'login' && <StatusLine message={warning} className={styles.warning} />}
      {view === 'login' && <LoginForm {...form} onSwitch={onSwitch} onEnter={onEnter} />}
      {view === 'register' && <RegisterCard {...form} />}
      {view === 'forgot' && <ForgotForm {...form} />}
      {view !== 'login' && (
        <nav className={styles.links}>
          <button type="button" onClick={() => onSwitch('login', phone)}>
            返回登录
          </button>
        </nav>
      )}
    </>
  );
}
