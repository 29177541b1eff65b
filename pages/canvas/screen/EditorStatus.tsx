import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { RechargeLink } from '../../ui/RechargeLink';
import { useEditor } from '../editor/useEditor';
import styles from './EditorStatus.module.css';
import { useSelectedWallet } from './useSelectedWallet';

/** One message at the top of the board: failures of the document and the groups come before notices. */
export function EditorStatus() {
  const { document, groups, state } = useEditor();
  const { error, conflict, notice, noticeReason } = useSelector(
    document,
    ({ error, conflict, notice, noticeReason }) => ({ error, conflict, notice, noticeReason }),
  );
  const groupsError = useSelector(groups, (current) => current.error);
  const editorNotice = useSelector(state, (current) => current.notice);
  const wallet = useSelectedWallet();
  const message = error || groupsError || notice || editorNotice;

  const dismiss = () => {
    document.clearConflict();
    // Those that it has hidden follow.
    if (message === groupsError) groups.clearError();
    else if (message === notice) document.clearNotice();
    else if (message === editorNotice) state.setState({ notice: '' });
  };

  return (
    // The document announces its own notices.
    <div role={message && message === notice ? undefined : 'status'} className={styles.status}>
      {message && (
        <div className={classNames(styles.line, Boolean(error || conflict) && styles.danger)}>
          <span>{message}</span>
          {message === notice && <RechargeLink reason={noticeReason} wallet={wallet} />}
          <Button look="quiet" size="small" onClick={dismiss}>
            知道了
          </Button>
        </div>
      )}
    </div>
  );
}
