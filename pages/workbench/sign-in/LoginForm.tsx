import { type FormEvent, useEffect, useRef, useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { AccountSession } from '../../api/AccountSession';
import {
  clearRememberedLogin,
  getDeviceId,
  loadRememberedLogin,
  saveRememberedLogin,
} from '../../api/rememberedLogin';
import { readFormValue } from '../../ui/acceptedImageFiles';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { PasswordField } from '../../ui/PasswordField';
import { noMessage } from '../../ui/Tone';
import type { AuthView } from '../RootStore';
import type { AuthFormProps } from './AuthShell';
import styles from './AuthShell.module.css';

interface LoginFormProps extends AuthFormProps {
  onSwitch: (view: AuthView, phone?: string) => void;
  onEnter: (session: AccountSession) => Promise<void>;
}

export function LoginForm({ phone, onNotice, onSwitch, onEnter }: LoginFormProps) {
  const form = useRef<HTMLFormElement>(null);
  const account = useRef<HTMLInputElement>(null);
  const password = useRef<HTMLInputElement>(null);
  const [first] = useState(() => firstLogin(phone));
  const [remember, setRemember] = useState(false);
  const [submitting, setSubmitting] = useState(false);

  useEffect(() => {
    let here = true;
    // The host keeps the password; only it can read it again.
    orvanta
      .readRememberedLogin()
      .then((login) => {
        if (!here || !login.username || !account.current || !password.current) return;
        account.current.value ||= login.username;
        // Never fill the password for another account.
        if (!login.password || account.current.value !== login.username) return;
        password.current.value ||= login.password;
        setRemember(true);
      })
      .catch(() => {});
    return () => {
      here = false;
    };
  }, []);

  const keep = (checked: boolean) => {
    setRemember(checked);
    if (!checked) clearRememberedLogin();
  };

  const signIn = async (event: FormEvent) => {
    event.preventDefault();
    const login = {
      username: readFormValue(form.current, 'username').trim(),
      password: readFormValue(form.current, 'password'),
    };
    const missing = [
      { label: '账号', field: account, text: login.username },
      { label: '密码', field: password, text: login.password },
    ].find(({ text }) => !text);
    if (missing) {
      onNotice({ text: `请填写${missing.label}`, tone: 'error' });
      missing.field.current?.focus();
      return;
    }
    onNotice(noMessage);
    setSubmitting(true);
    try {
      const { publicApi } = await import('../../api/ApiClient');
      const session = await publicApi.login({ ...login, device_id: getDeviceId() });
      // The user has gone on to another view.
      if (!form.current) return;
      if (remember) saveRememberedLogin(login.username, login.password);
      else clearRememberedLogin();
      await onEnter(session);
    } catch (error) {
      onNotice(failureMessage(error));
    } finally {
      setSubmitting(false);
    }
  };

  return (
    <form id="auth-login" ref={form} className={styles.form} onSubmit={signIn}>
      <LabeledInputField
        tall
        ref={account}
        label="账号"
        name="username"
        placeholder="手机号 / 用户名"
        defaultValue={first.username}
        spellCheck={false}
        autoFocus={!first.username}
      />
      <PasswordField
        tall
        ref={password}
        label="密码"
        name="password"
        placeholder="密码"
        autoComplete="off"
        defaultValue={first.password}
        autoFocus={Boolean(first.username)}
      />
      <div>
        <Checkbox checked={remember} onChange={keep}>
          记住密码
        </Checkbox>
      </div>
      <Button
        type="submit"
        look="strong"
        size="large"
        wide
        busy={submitting}
        busyText="提交中"
        className={styles.submit}
      >
        登录
      </Button>
      <nav className={styles.links}>
        <button type="button" onClick={() => onSwitch('register', account.current?.value)}>
          注册账号
        </button>
        <button type="button" onClick={() => onSwitch('forgot', account.current?.value)}>
          忘记密码
        </button>
      </nav>
    </form>
  );
}

/** A development start prefills the practice account, unless another user name is known. */
function firstLogin(phone: string): { username: string; password: string } {
  const practice = orvanta.practiceLogin;
  const username = phone || loadRememberedLogin().username || practice?.username || '';
  return { username, password: username === practice?.username ? practice.password : '' };
}
