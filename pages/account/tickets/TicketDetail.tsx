import { ArrowLeft } from 'lucide-react';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import type { TicketCenter } from './TicketCenter';
import styles from './TicketCenterPage.module.css';
import type { TicketRecord } from './ticketRecords';

export function TicketDetail({ center, ticket }: { center: TicketCenter; ticket: TicketRecord }) {
  const { messages, messagesFailed } = useSelector(center, ({ messages, messagesFailed }) => ({
    messages,
    messagesFailed,
  }));
  return (
    <div className={styles.block}>
      <Button
        look="quiet"
        size="small"
        icon={ArrowLeft}
        className={styles.back}
        autoFocus
        onClick={() => center.openTicket(null)}
      >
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
      {!messages && <p className={styles.facts}>{messagesFailed ? '未能读取回复记录' : '正在读取…'}</p>}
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
