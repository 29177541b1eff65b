import { createStore, type StoreApi } from 'zustand/vanilla';
import { failureMessage } from '../../contracts/errors/failureMessage';
import type { PageKey } from '../../contracts/values/pages';
import { type AccountSession, mergeSessionProfile } from '../api/AccountSession';
import type { ApiClient } from '../api/ApiClient';
import { type AccountScope, isCurrentAccountScope } from '../base/accountScope';
import {
  type ClientNotification,
  normalizeNotifications,
  readNotificationUnreadCount,
  readTicketUnreadCount,
} from './notifications';

const POLL_SECONDS = 60;
const DEFAULT_CHECK_SECONDS = 300;
/** Caps the interval: a delay above about 24 days overflows the timer, which then fires at once. */
const LONGEST_CHECK_SECONDS = 86_400;
const UNREADABLE_NOTICES = '暂时无法读取通知，请稍后重试';

export interface AccountState {
  readonly session: AccountSession;
  readonly quotaRefreshing: boolean;
  readonly quotaRefreshFailed: boolean;
  readonly notifications: readonly ClientNotification[];
  readonly unreadCount: number;
  readonly notificationLoading: boolean;
  readonly notificationError: string;
  /** An administrator replied to a ticket, and the user hasn't opened the ticket centre since. */
  readonly ticketReplyNotice: boolean;
  /** The user closed the notice above the page. The next reply opens it again. */
  readonly ticketReplyNoticeClosed: boolean;
  /** Changes whenever the ticket centre may have replies to load. */
  readonly ticketAnswers: number;
}

type Calls = Pick<
  ApiClient,
  | 'fetchQuota'
  | 'checkSession'
  | 'fetchNotifications'
  | 'markNotificationsRead'
  | 'fetchTicketNoticeState'
  | 'markTicketNoticesRead'
>;

/** Errors of calls whose outcome changes nothing on screen. */
const ignore = () => {};

const checkSeconds = ({ next_check_after_seconds }: AccountSession): number =>
  Math.min(
    LONGEST_CHECK_SECONDS,
    Math.max(POLL_SECONDS, Number(next_check_after_seconds) || DEFAULT_CHECK_SECONDS),
  );

/**
 * The state of one login: refreshes its balance and notifications, and checks that it is still valid. Each sign-in
 * creates a new instance.
 */
export class SignedInAccount {
  readonly scope: AccountScope;
  private readonly store: StoreApi<AccountState>;
  private readonly client: Calls;
  private readonly onExpired: (notice: string) => void;
  private readonly timers = new Map<string, ReturnType<typeof setInterval>>();
  private stopped = false;
  private quotaWanted = false;
  private unreadReplies = 0;
  /** Counts how often the user has marked notices as read. */
  private marks = 0;
  private activePage: PageKey | null = null;

  constructor(options: {
    session: AccountSession;
    scope: AccountScope;
    client: Calls;
    /** The service ended the login; the text is for the sign-in screen. */
    onExpired: (notice: string) => void;
  }) {
    this.scope = options.scope;
    this.client = options.client;
    this.onExpired = options.onExpired;
    this.store = createStore<AccountState>(() => ({
      session: options.session,
      quotaRefreshing: false,
      quotaRefreshFailed: false,
      notifications: [],
      unreadCount: 0,
      notificationLoading: false,
      notificationError: '',
      ticketReplyNotice: false,
      ticketReplyNoticeClosed: false,
      ticketAnswers: 0,
    }));
  }

  start(): void {
    this.every('check', checkSeconds(this.state.session), this.check);
    this.every('notices', POLL_SECONDS, () => this.refreshNotifications({ silent: true }));
    void this.refreshNotifications({ silent: true });
  }

  stop(): void {
    this.stopped = true;
    for (const timer of this.timers.values()) clearInterval(timer);
    this.timers.clear();
  }

  subscribe = (listener: () => void) => this.store.subscribe(listener);
  getState = (): AccountState => this.store.getState();

  /** The ticket centre loads the replies and marks them as read; other pages show a notice. */
  showPage = (page: PageKey): void => {
    const isNew = page !== this.activePage;
    this.activePage = page;
    if (isNew) this.every('tickets', POLL_SECONDS, this.pollTickets);
    if (page === 'tickets') this.loadReplies();
    else if (isNew) void this.pollTickets();
  };

  /** Single-flight: any number of calls during a request cause exactly one more. */
  refreshQuota = async (): Promise<void> => {
    if (!this.current) return;
    this.quotaWanted = true;
    if (this.state.quotaRefreshing) return;
    this.change({ quotaRefreshing: true, quotaRefreshFailed: false });
    try {
      while (this.quotaWanted && this.current) {
        this.quotaWanted = false;
        this.merge(await this.client.fetchQuota());
      }
      clearInterval(this.timers.get('quota'));
    } catch (error) {
      this.signOutIfExpired(error);
      this.change({ quotaRefreshFailed: true });
      this.every('quota', POLL_SECONDS, this.refreshQuota);
    } finally {
      this.change({ quotaRefreshing: false });
    }
  };

  refreshNotifications = async ({ silent = false } = {}): Promise<void> => {
    if (!this.current) return;
    if (!silent) this.change({ notificationLoading: true });
    try {
      let marks: number;
      let reply: unknown;
      // A reply from before would show them as unread again.
      do {
        marks = this.marks;
        reply = await this.client.fetchNotifications();
      } while (marks !== this.marks && this.current);
      const notifications = normalizeNotifications(reply);
      const unreadCount = readNotificationUnreadCount(reply, notifications);
      this.change({ notifications, unreadCount, notificationError: '' });
    } catch (error) {
      this.signOutIfExpired(error);
      // After a lost poll, the panel would say that there are none.
      if (!silent) this.change({ notifications: [], unreadCount: 0, notificationError: UNREADABLE_NOTICES });
    } finally {
      if (!silent) this.change({ notificationLoading: false });
    }
  };

  markRead(notice: ClientNotification): void {
    this.marks += 1;
    const { notifications, unreadCount } = this.state;
    this.change({
      notifications: notifications.map((item) => (item.id === notice.id ? { ...item, read: true } : item)),
      unreadCount: Math.max(0, unreadCount - 1),
    });
    this.client.markNotificationsRead([notice.id]).catch(ignore);
  }

  closeTicketReplyNotice = (): void => this.change({ ticketReplyNoticeClosed: true });

  markAllRead = async (): Promise<void> => {
    this.marks += 1;
    this.change({
      notifications: this.state.notifications.map((item) => ({ ...item, read: true })),
      unreadCount: 0,
      ticketReplyNotice: false,
    });
    await Promise.allSettled([this.client.markNotificationsRead(), this.client.markTicketNoticesRead()]);
  };

  private get current(): boolean {
    return !this.stopped && isCurrentAccountScope(this.scope);
  }

  private get state(): AccountState {
    return this.store.getState();
  }

  /** Ignores results that arrive after the login has ended. */
  private change(changes: Partial<AccountState>): void {
    if (!this.current) return;
    this.store.setState(changes);
  }

  private merge(reply: unknown): void {
    const before = this.state.session;
    const session = mergeSessionProfile(before, reply, this.scope) ?? before;
    this.change({ session });
    if (checkSeconds(session) !== checkSeconds(before))
      this.every('check', checkSeconds(session), this.check);
  }

  private every(name: string, seconds: number, step: () => void): void {
    clearInterval(this.timers.get(name));
    if (this.current) this.timers.set(name, setInterval(step, seconds * 1000));
  }

  private signOutIfExpired(error: unknown): void {
    const { text, reason } = failureMessage(error);
    if (this.current && reason === 'expired') this.onExpired(text);
  }

  private check = async (): Promise<void> => {
    try {
      this.merge(await this.client.checkSession());
    } catch (error) {
      this.signOutIfExpired(error);
    }
  };

  private loadReplies(): void {
    this.unreadReplies = 0;
    this.change({ ticketReplyNotice: false, ticketAnswers: this.state.ticketAnswers + 1 });
  }

  private pollTickets = async (): Promise<void> => {
    const { activePage: page, marks } = this;
    const here = () => this.activePage === page;
    try {
      const unread = readTicketUnreadCount(await this.client.fetchTicketNoticeState());
      if (!here()) return;
      // The answer may be that a recharge was credited.
      if (unread > this.unreadReplies) void this.refreshQuota();
      if (page === 'tickets') {
        if (unread > 0) this.loadReplies();
        return;
      }
      // Counted before the user marked them as read.
      if (marks !== this.marks) return;
      if (unread > this.unreadReplies) this.change({ ticketReplyNoticeClosed: false });
      this.unreadReplies = unread;
      this.change({ ticketReplyNotice: unread > 0 });
    } catch (error) {
      this.signOutIfExpired(error);
      if (here()) this.change({ ticketReplyNotice: false });
    }
  };
}
