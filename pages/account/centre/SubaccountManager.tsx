import { RefreshCw, UserPlus } from 'lucide-react';
import { useState } from 'react';
import { type AccountSession, isSubaccount } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { useLoadWhenShown } from '../../base/useLoadWhenShown';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { ConfirmDialog } from '../../ui/ConfirmDialog';
import { SectionHeader } from '../../ui/SectionHeader';
import { StatusLine } from '../../ui/StatusLine';
import type { Message } from '../../ui/Tone';
import { CreateSubaccountDialog } from './CreateSubaccountDialog';
import styles from './SubaccountManager.module.css';
import { SubaccountMessage } from './SubaccountMessage';
import { Subaccounts } from './Subaccounts';
import { SubaccountTable } from './SubaccountTable';

interface SubaccountManagerProps {
  apiClient: ApiClient;
  session: AccountSession;
}

export function SubaccountManager({ apiClient, session }: SubaccountManagerProps) {
  const mayManage = !isSubaccount(session);
  const [subaccounts] = useState(() => new Subaccounts(apiClient));
  const { rows, creating, refreshing, loadError, pendingDelete, running } = useSelector(subaccounts);
  // What they have used is read again whenever the account's own points are, as by 刷新 in the top bar.
  useLoadWhenShown(subaccounts.load, session);
  // The wording of the service's refusal would tell a sub-account to try again later.
  const notice: Message = mayManage
    ? loadError
    : { text: '只有主账号可以管理子账号。总额度不足时，请联系主账号调整。', tone: 'neutral' };

  return (
    <div className={styles.manager}>
      <SectionHeader
        title="子账号管理"
        subtitle="主账号可创建子账号，并设置使用权限和点数额度。"
        right={
          <div className={styles.actions}>
            <Button
              look="strong"
              icon={UserPlus}
              disabled={!mayManage && '当前账号无权创建子账号'}
              onClick={() => subaccounts.showForm(true)}
            >
              创建子账号
            </Button>
            <Button icon={RefreshCw} busy={refreshing} busyText="刷新中" onClick={subaccounts.refresh}>
              刷新
            </Button>
          </div>
        }
      />
      <div className={styles.list}>
        <SubaccountMessage subaccounts={subaccounts} place="list" />
        <StatusLine message={notice} className={styles.message} />
      </div>
      {(mayManage || rows.length > 0) && <SubaccountTable subaccounts={subaccounts} mayManage={mayManage} />}
      {creating && (
        <CreateSubaccountDialog subaccounts={subaccounts} onClose={() => subaccounts.showForm(false)} />
      )}
      {pendingDelete && (
        <ConfirmDialog
          title="确定要删除这个子账号吗？"
          description={`${pendingDelete.name}（${pendingDelete.login}）将不能登录和提交生成任务，但历史任务和扣点记录会保留。`}
          confirmLabel="确认删除"
          danger
          busy={running === 'delete'}
          busyText="删除中"
          onConfirm={() => subaccounts.delete(pendingDelete)}
          onCancel={() => subaccounts.askToDelete(null)}
        >
          <SubaccountMessage subaccounts={subaccounts} place="delete" />
        </ConfirmDialog>
      )}
    </div>
  );
}
