import { Clock } from 'lucide-react';
import { useState } from 'react';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { useLoadWhenShown } from '../../base/useLoadWhenShown';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { ComposerPage } from '../../ui/ComposerPage';
import { PageHeader } from '../../ui/PageHeader';
import type { RechargeBannerNotice } from '../pendingRechargeTicket';
import { CreateTicketForm } from './CreateTicketForm';
import { RecentFailedTasks } from './RecentFailedTasks';
import { TicketCenter } from './TicketCenter';
import styles from './TicketCenterPage.module.css';
import { TicketDetail } from './TicketDetail';
import forms from './TicketForms.module.css';
import { TicketList } from './TicketList';
import { TicketReplyForm } from './TicketReplyForm';

interface TicketCenterPageProps {
  apiClient: ApiClient;
  session: AccountSession;
  ticketAnswers: number;
}

export function TicketCenterPage({ apiClient, session, ticketAnswers }: TicketCenterPageProps) {
  const [center] = useState(() => new TicketCenter(apiClient, session));
  const { open, notice } = useSelector(center, ({ open, notice }) => ({ open, notice }));
  useLoadWhenShown(center.show, ticketAnswers);

  return (
    <ComposerPage
      label={open ? '回复工单' : '新工单'}
      composer={
        <div className={forms.panel}>
          {open ? <TicketReplyForm center={center} /> : <CreateTicketForm center={center} />}
          {!open && <RecentFailedTasks center={center} />}
        </div>
      }
    >
      <PageHeader title={open ? '工单详情' : '工单'} />
      {notice && <RechargeBanner notice={notice} onDismiss={center.dismissNotice} />}
      {open ? <TicketDetail center={center} ticket={open} /> : <TicketList center={center} />}
    </ComposerPage>
  );
}

function RechargeBanner({ notice, onDismiss }: { notice: RechargeBannerNotice; onDismiss: () => void }) {
  return (
    <div className={styles.banner}>
      <Clock aria-hidden />
      <div>
        <b>{notice.ticketId ? `充值工单 ${notice.ticketId} 已创建` : '充值工单已创建'}</b>
        <p>付款截图已提交，由管理员核对后入账；如需补充截图，可在该工单的“追加回复”中上传。</p>
        {notice.message && <p>{notice.message}</p>}
      </div>
      <Button size="small" onClick={onDismiss}>
        我知道了
      </Button>
    </div>
  );
}
