import { ArrowLeft } from 'lucide-react';
import { Button } from '../../ui/Button';
import styles from './TicketCenterPage.module.css';
import type { TicketMessage, TicketRecord } from './ticketRecords';

interface TicketDetailProps {
  ticket: TicketRecord;
  messages: readonly TicketMessage[] | null;
  onBack: () => void;
}

export function TicketDetail({ ticket, messages, onBack }: TicketDetailProps) {
  return (
    <div className={styles.block}>
      <Button look="quiet" size="small" icon={ArrowLeft} className={styles.back} autoFocus onClick={onBack}>
        返回工单列表
      </Button>
      <h2>
        {ticket.id} · {ticket.title}
      </h2>
      <p className={styles.facts}>
        状态：<span>{ticket.status}</span> · 类型：<span>{ticket.typeLabel}</span>
      </p>
      <p className={styles.content}>{ticket.content}</p>
      <h3 className={styles.repliesTitle}>回复记录</h3>
      {messages?.length === 0 && <p className={styles.facts}>暂无回复。</p>}
      <ol className={styles.messages}>
        {messages?.map(({ key, sender, content }) => (
          <li key={key}>
            <b>{sender}</b>
            <p className={styles.content}>{content}</p>
          </li>
        ))}
      </ol>
    </div>
  );
}
