import { phoneParam } from '../../api/AccountSession';
import { openAccountPage } from '../../api/openExternalLink';
import { Button } from '../../ui/Button';
import type { AuthFormProps } from './AuthShell';
import styles from './AuthShell.module.css';
import { accountPageNotice } from './accountPageNotice';

/** Accounts are made on the service's web page, never here. */
export function RegisterCard({ phone, onNotice }: AuthFormProps) {
  const number = phoneParam(phone);
  const open = async () =>
    onNotice(await accountPageNotice('注册', openAccountPage('/account/register/page', { phone: number })));
  return (
    <div className={styles.form}>
      <div className={styles.card}>
        <h2>注册账号</h2>
        <p>注册和找回密码将在浏览器中完成。</p>
        <h3>网页注册入口</h3>
        <p>点击下方按钮打开注册页面。注册成功后会返回Orvanta，手机号会带回登录页。</p>
      </div>
      <p className={styles.box}>
        {number ? `预填手机号：${number}` : '当前没有可预填手机号，可直接在网页里填写。'}
      </p>
      <Button look="strong" size="large" wide className={styles.submit} onClick={open} autoFocus>
        打开网页注册
      </Button>
    </div>
  );
}
