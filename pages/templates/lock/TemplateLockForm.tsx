import { Lock } from 'lucide-react';
import { type SubmitEvent, useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { type AccountSession, accountPhoneCandidate } from '../../api/AccountSession';
import { publicApi } from '../../api/ApiClient';
import { formValues } from '../../forms/formDrafts';
import { Button } from '../../ui/Button';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { PasswordField } from '../../ui/PasswordField';
import { StatusLine } from '../../ui/StatusLine';
import { submitTemplateLock } from './submitTemplateLock';
import styles from './TemplateLockPanel.module.css';

const FORMS = {
  unlock: {
    title: '模板库已锁定',
    text: '请输入模板库密码后查看和读取已保存模板。',
    submit: '解锁模板库',
    busyText: '验证中',
  },
  setup: {
    title: '设置模板库密码',
    text: '模板库密码只用于本机模板库访问保护，关闭软件后会重新上锁。',
    submit: '确认设置',
    busyText: '处理中',
  },
  recover: {
    title: '找回模板库密码',
    text: '忘记模板库密码时，需要先验证当前登录账号的登录密码，再重设模板库密码。',
    submit: '验证并重置',
    busyText: '处理中',
  },
};

interface TemplateLockFormProps {
  mode: keyof typeof FORMS;
  session: AccountSession;
  onForgot: () => void;
  /** Without a confirmation when the user goes back. */
  onDone: (confirmation?: string) => void;
}

export function TemplateLockForm({ mode, session, onForgot, onDone }: TemplateLockFormProps) {
  const { title, text, submit, busyText } = FORMS[mode];
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const send = async (event: SubmitEvent<HTMLFormElement>) => {
    event.preventDefault();
    const { params } = formValues(event.currentTarget);
    setBusy(true);
    setError('');
    try {
      onDone(await submitTemplateLock(mode, params, { client: publicApi, session }));
    } catch (failure) {
      setError(failureMessage(failure).text);
    }
    setBusy(false);
  };

  return (
    <form className={styles.form} aria-label={title} onSubmit={send}>
      <div>
        <h2>
          <Lock aria-hidden />
          {title}
        </h2>
        <p>{text}</p>
      </div>
      {mode === 'recover' && (
        <>
          <LabeledInputField
            label="登录账号 / 手机号"
            name="login_username"
            value={accountPhoneCandidate(session) || session.username || session.actor_user_name || ''}
            readOnly
          />
          <PasswordField label="登录密码" name="login_password" autoFocus />
        </>
      )}
      {mode === 'unlock' ? (
        <PasswordField label="模板库密码" name="template_password" autoFocus />
      ) : (
        <>
          <PasswordField
            label="新的模板库密码"
            name="template_password"
            autoComplete="new-password"
            autoFocus={mode === 'setup'}
          />
          <PasswordField
            label="确认模板库密码"
            name="template_password_confirm"
            autoComplete="new-password"
          />
        </>
      )}
      <div className={styles.actions}>
        <Button look="quiet" onClick={mode === 'unlock' ? onForgot : () => onDone()}>
          {mode === 'unlock' ? '忘记密码' : '返回'}
        </Button>
        <Button type="submit" look="strong" busy={busy} busyText={busyText}>
          {submit}
        </Button>
      </div>
      <StatusLine message={error} tone="error" />
    </form>
  );
}
