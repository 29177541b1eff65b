import { KeyRound } from 'lucide-react';
import { useState } from 'react';
import { type AccountSession, sessionPhoneParam } from '../../api/AccountSession';
import { openAccountPage } from '../../api/openExternalLink';
import { Button } from '../../ui/Button';
import { StatusLine } from '../../ui/StatusLine';
import { noMessage } from '../../ui/Tone';
import styles from './AccountPage.module.css';

export function ChangePasswordPanel({ session }: { session: AccountSession }) {
  const [message, setMessage] = useState(noMessage);
  const open = async () => {
    setMessage(noMessage);
    try {
      await openAccountPage('/account/password/page', {
        scene: 'change_password',
        phone: sessionPhoneParam(session),
      });
      setMessage({ text: '已打开账号网页，请在网页完成修改密码。', tone: 'success' });
    } catch {
      setMessage({ text: '账号网页暂时无法打开，请检查网络后重试', tone: 'error' });
    }
  };
  return (
    <div className={styles.password}>
      <Button icon={KeyRound} onClick={open}>
        网页修改密码
      </Button>
      <StatusLine message={message} />
    </div>
  );
}
