import { Lock, LockOpen } from 'lucide-react';
import { useState } from 'react';
import type { AccountSession } from '../../api/AccountSession';
import { Button } from '../../ui/Button';
import { StatusChip } from '../../ui/StatusChip';
import { TemplateLockForm } from './TemplateLockForm';
import styles from './TemplateLockPanel.module.css';
import { setTemplateLibraryUnlocked } from './templateLock';
import { useTemplateLock } from './useTemplateLock';

/** A strip that shows the state of the lock, or in its place the form that unlocks, sets or resets it. */
export function TemplateLockPanel({ session }: { session: AccountSession }) {
  const lock = useTemplateLock();
  const [chosen, choose] = useState<'setup' | 'recover'>();
  const [confirmation, setConfirmation] = useState('');
  const mode = chosen ?? (lock === 'locked' ? 'unlock' : 'idle');
  const show = (form?: typeof chosen, message = '') => {
    choose(form);
    setConfirmation(message);
  };

  if (mode !== 'idle') {
    return (
      <TemplateLockForm
        key={mode}
        mode={mode}
        session={session}
        onForgot={() => show('recover')}
        onDone={(message) => show(undefined, message)}
      />
    );
  }
  const hasLock = lock !== 'none';
  return (
    <section className={styles.strip} aria-label="模板库密码锁">
      <LockOpen aria-hidden />
      <h2>模板库密码锁</h2>
      <p>
        {hasLock
          ? '当前会话已解锁。关闭软件后需要重新输入模板库密码。'
          : '未设置模板库密码锁，设置后读取模板前需要先解锁。'}
      </p>
      {hasLock && (
        <Button icon={Lock} onClick={() => setTemplateLibraryUnlocked(false)}>
          立即锁定
        </Button>
      )}
      <Button onClick={() => show('setup')}>{hasLock ? '修改密码锁' : '设置密码锁'}</Button>
      <div className={styles.confirmation} role="status">
        {confirmation && <StatusChip label={confirmation} tone="success" bare />}
      </div>
    </section>
  );
}
