import { type FormEvent, useRef } from 'react';
import { phoneParam } from '../../api/AccountSession';
import { openAccountPage } from '../../api/openExternalLink';
import { readFormValue } from '../../ui/acceptedImageFiles';
import { Button } from '../../ui/Button';
import { LabeledInputField } from '../../ui/LabeledInputField';
import type { AuthFormProps } from './AuthShell';
import styles from './AuthShell.module.css';
import { accountPageNotice } from './accountPageNotice';

/** Passwords are changed on the service's web page, never here. */
export function ForgotForm({ phone, onNotice }: AuthFormProps) {
  const form = useRef<HTMLFormElement>(null);
  const open = async (event: FormEvent) => {
    event.preventDefault();
    const number = phoneParam(readFormValue(form.current, 'phone'));
    const opening = openAccountPage('/account/password/page', { scene: 'reset_password', phone: number });
    onNotice(await accountPageNotice('找回密码', opening));
  };
  return (
    <form id="auth-forgot" ref={form} className={styles.form} onSubmit={open}>
      <div className={styles.card}>
        <h2>找回密码</h2>
        <p>注册和找回密码将在浏览器中完成。</p>
        <h3>网页找回密码入口</h3>
        <p>点击下方按钮打开找回密码页面。完成后会返回Orvanta，请重新登录。</p>
      </div>
      <LabeledInputField
        tall
        label="手机号"
        name="phone"
        placeholder="手机号（可选）"
        defaultValue={phoneParam(phone)}
        autoFocus
      />
      <Button type="submit" look="strong" size="large" wide className={styles.submit}>
        打开网页找回密码
      </Button>
    </form>
  );
}
