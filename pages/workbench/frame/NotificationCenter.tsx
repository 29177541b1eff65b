import { Bell, Clock } from 'lucide-react';
import { useRef, useState } from 'react';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { Popover } from '../../ui/Popover';
import { StatusLine } from '../../ui/StatusLine';
import {
  type ClientNotification,
  notificationKindLabel,
  notificationTimeLabel,
  ticketReplyNotification,
} from '../notifications';
import type { AccountState } from '../SignedInAccount';
import styles from './NotificationCenter.module.css';
import { TopBarButton } from './TopBarButton';
import bar from './TopBarButton.module.css';

const SHOWN_NOTICES = 20;

export interface NotificationCenterProps {
  account: Pick<
    AccountState,
    'notifications' | 'unreadCount' | 'notificationLoading' | 'notificationError' | 'ticketReplyNotice'
  >;
  onRefreshNotifications: () => void;
  onMarkNotificationsRead: () => void;
  onNotificationSelect: (notice: ClientNotification) => void;
}

/** The bell and its panel, which stays open until the bell or a notification is clicked. */
export function NotificationCenter({
  account: { notifications, unreadCount, notificationLoading, notificationError, ticketReplyNotice },
  onRefreshNotifications,
  onMarkNotificationsRead,
  onNotificationSelect,
}: NotificationCenterProps) {
  const [open, setOpen] = useState(false);
  const unread = Math.max(unreadCount, ticketReplyNotice ? 1 : 0);
  const knowsReply = notifications.some(({ kind, read }) => kind === 'ticket' && !read);
  const items = [
    ...(ticketReplyNotice && !knowsReply ? [ticketReplyNotification] : []),
    ...notifications,
  ].slice(0, SHOWN_NOTICES);
  const toggle = (next: boolean) => {
    if (next) onRefreshNotifications();
    setOpen(next);
  };
  const isChosen = useRef(false);
  const select = (notice: ClientNotification) => {
    isChosen.current = true;
    setOpen(false);
    onNotificationSelect(notice);
  };

  return (
    <Popover
      label="公告中心"
      open={open}
      onOpenChange={toggle}
      onCloseAutoFocus={(event) => {
        // The page that it opens takes the focus.
        if (isChosen.current) event.preventDefault();
        isChosen.current = false;
      }}
      stays
      align="end"
      className={styles.panel}
      trigger={
        <TopBarButton
          icon={Bell}
          label="通知"
          tooltip={open ? '' : '通知'}
          aria-description={unread > 0 ? `${unread} 条未读` : undefined}
        >
          <span className={bar.badge}>
            <Badge count={unread} />
          </span>
        </TopBarButton>
      }
    >
      <div className={styles.head}>
        <div>
          <h2>公告中心</h2>
          <p>{unread > 0 ? `${unread} 条未读` : '暂无未读通知'}</p>
        </div>
        <Button look="quiet" size="small" onClick={onRefreshNotifications}>
          刷新
        </Button>
        <Button look="quiet" size="small" disabled={unread === 0} onClick={onMarkNotificationsRead}>
          全部已读
        </Button>
      </div>
      {notificationError && (
        <StatusLine tone="warning" message={notificationError} className={styles.error} />
      )}
      {items.length > 0 && (
        <ul className={styles.list}>
          {items.map((notice) => (
            <li key={notice.id}>
              <button type="button" className={styles.notice} onClick={() => select(notice)}>
                {notice.read ? (
                  <span className={classNames(styles.mark, styles.read)} />
                ) : (
                  <span className={styles.mark} role="img" aria-label="未读" />
                )}
                <span className={styles.title}>{notice.title}</span>
                <span className={styles.kind}>{notificationKindLabel(notice.kind)}</span>
                <span className={styles.content}>{notice.content || '无通知内容'}</span>
                <span className={styles.time}>
                  <Clock aria-hidden />
                  {notificationTimeLabel(notice.createdAt)}
                </span>
              </button>
            </li>
          ))}
        </ul>
      )}
      {items.length === 0 && notificationLoading && <p className={styles.nothing}>正在读取通知...</p>}
      {items.length === 0 && !notificationLoading && !notificationError && (
        <p className={styles.nothing}>
          <b>暂无公告通知</b>
          系统公告、版本提醒和工单回复会显示在这里。
        </p>
      )}
    </Popover>
  );
}
