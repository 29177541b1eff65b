import { createStore } from 'zustand/vanilla';
import { shallow } from 'zustand/vanilla/shallow';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import type { Ticket } from '../../api/calls/supportCalls';
import { uploadFiles } from '../../api/uploads/uploads';
import { accountWide } from '../../base/accountScope';
import { beginWait } from '../../base/pressSeries';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { type Message, noMessage } from '../../ui/Tone';
import { filesKey, LostReplies } from '../LostReplies';
import {
  clearPendingRechargeTicket,
  type RechargeBannerNotice,
  readPendingRechargeTicket,
} from '../pendingRechargeTicket';
import { composeFailedTaskTicket, composeFormTicket, type TicketDraft } from './composeTicket';
import { ticketNeedsDiagnosticLog } from './ticketDiagnostics';
import {
  type TicketMessage,
  type TicketRecord,
  ticketIdsByTitle,
  ticketMessages,
  ticketOfPendingRecharge,
  ticketRecords,
  ticketTypeLabel,
} from './ticketRecords';

interface ReplyDraft {
  readonly content: string;
  readonly files: readonly File[];
}

export interface TicketCenterState {
  readonly tickets: readonly TicketRecord[];
  readonly notice: RechargeBannerNotice | null;
  readonly open: TicketRecord | null;
  /** Of the open ticket; null until they are loaded. */
  readonly messages: readonly TicketMessage[] | null;
  readonly messagesFailed: boolean;
  readonly draft: TicketDraft;
  /** By ticket number, so that a half-written reply never moves to another ticket. */
  readonly replies: Readonly<Record<string, ReplyDraft>>;
  readonly loading: boolean;
  readonly loadFailed: boolean;
  readonly sending: boolean;
  readonly message: Message;
}

const EMPTY_DRAFT: TicketDraft = {
  type: 'generation_failed',
  title: ticketTypeLabel('generation_failed'),
  content: '',
  relatedTaskId: '',
  files: [],
  attachLog: true,
};
const EMPTY_REPLY: ReplyDraft = { content: '', files: [] };

/** The next ticket or reply carries no attachment of this one. */
const withoutSent = (left: ReplyDraft, sent: ReplyDraft): File[] =>
  left.files.filter((file) => !sent.files.includes(file));

/** What was entered for a new ticket, also in an earlier sign-in. */
const enteredDraft = accountWide(() => ({ current: EMPTY_DRAFT }));

export const openReply = ({ open, replies }: TicketCenterState): ReplyDraft =>
  (open && replies[open.id]) ?? EMPTY_REPLY;

/** The account's support tickets, the open one, and the forms that add to them. */
export class TicketCenter {
  private readonly entered = enteredDraft();
  private readonly store = createStore<TicketCenterState>(() => ({
    tickets: [],
    notice: null,
    open: null,
    messages: null,
    messagesFailed: false,
    draft: this.entered.current,
    replies: {},
    loading: true,
    loadFailed: false,
    sending: false,
    message: noMessage,
  }));
  private readonly client: ApiClient;
  private readonly session: AccountSession;
  private readonly lostReplies = new LostReplies();
  private loads = 0;
  private messageLoads = 0;
  private isWaiting = beginWait();
  /** The recharge whose ticket a load has already looked for. */
  private knownRecharge: RechargeBannerNotice | null = null;

  constructor(client: ApiClient, session: AccountSession) {
    this.client = client;
    this.session = session;
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  /** Whenever the page is shown or support has answered. Only a new recharge changes which ticket is open. */
  show = async (): Promise<boolean> => {
    const { tickets: before } = this.getState();
    if (!(await this.load(!shallow(readPendingRechargeTicket(), this.knownRecharge)))) return false;
    const { open, tickets } = this.getState();
    const answered = tickets.find(
      ({ key, summary }) =>
        key !== open?.key && before.some((ticket) => ticket.key === key && ticket.summary !== summary),
    );
    // The open ticket hides the list, which shows the answer.
    if (open && answered) {
      const text = `工单 ${answered.id} 有新回复，请返回工单列表查看。`;
      this.store.setState({ message: { text, tone: 'neutral' } });
    }
    // Only now are the answers on screen.
    this.client.markTicketNoticesRead().catch(() => {});
    return true;
  };

  refresh = (): Promise<boolean> => this.load(true);

  openTicket = async (open: TicketRecord | null): Promise<void> => {
    this.store.setState({ open, messages: null, messagesFailed: false, message: noMessage });
    await this.loadMessages();
  };

  dismissNotice = (): void => {
    clearPendingRechargeTicket();
    this.store.setState({ notice: null });
  };

  changeDraft = (changes: Partial<TicketDraft>): void => {
    const draft = { ...this.getState().draft, ...changes };
    this.entered.current = { ...draft, files: [] };
    this.store.setState({ draft });
  };

  /** A title that names the type changes with it, unlike one that the user has written. */
  changeType = (type: string): void => {
    const { draft } = this.getState();
    const title = draft.title === ticketTypeLabel(draft.type) ? ticketTypeLabel(type) : draft.title;
    this.changeDraft({ type, title, attachLog: ticketNeedsDiagnosticLog(type) });
  };

  changeReply = (changes: Partial<ReplyDraft>): void =>
    this.store.setState((state) =>
      state.open
        ? { replies: { ...state.replies, [state.open.id]: { ...openReply(state), ...changes } } }
        : state,
    );

  submitTicketForm = (): Promise<void> =>
    this.send('工单已提交。', async () => {
      const { draft } = this.getState();
      if (!draft.title.trim() || !draft.content.trim()) throw new UserRefusal('请填写工单标题和问题描述。');
      const { title, content, relatedTaskId, files } = draft;
      await this.sendTicket(
        composeFormTicket(this.client, this.session, draft),
        [title, content, relatedTaskId, filesKey(files)].join('\n'),
      );
      // What was typed while it was sent stays.
      const left = this.getState().draft;
      this.changeDraft(left === draft ? EMPTY_DRAFT : { files: withoutSent(left, draft) });
    });

  submitFailedTaskTicket = (task: GenerationTask): Promise<void> =>
    this.send('失败工单已提交。', () =>
      this.sendTicket(composeFailedTaskTicket(this.client, this.session, task), task.id),
    );

  sendTicketReply = (): Promise<void> =>
    this.send('回复已提交。', async () => {
      const state = this.getState();
      const { open } = state;
      const draft = openReply(state);
      const { content, files } = draft;
      if (!open || !content.trim()) throw new UserRefusal('请先选择工单并填写回复内容。');
      const attachments = await uploadFiles(this.client, files, 'ticket_attachment');
      const reply = { content: content.trim(), attachments };
      const sameReplies = async () =>
        ticketMessages(await this.client.getTicket(open.id))
          .filter((message) => message.content === reply.content)
          .map(({ key }) => `${open.id}:${key}`);
      await withMinimumDuration(
        this.lostReplies.send([open.id, reply.content, filesKey(files)].join('\n'), sameReplies, () =>
          this.client.replyTicket(open.id, reply),
        ),
      );
      this.store.setState(({ replies }) => {
        const left = replies[open.id] ?? draft;
        const next = left === draft ? EMPTY_REPLY : { ...left, files: withoutSent(left, draft) };
        return { replies: { ...replies, [open.id]: next } };
      });
    });

  private sendTicket(composing: Promise<Ticket>, request: string): Promise<unknown> {
    const send = async () => {
      const ticket = await composing;
      return this.lostReplies.send(
        request,
        () => ticketIdsByTitle(this.client, ticket.title),
        () => this.client.createTicket(ticket),
      );
    };
    return withMinimumDuration(send());
  }

  private async send(successText: string, request: () => Promise<unknown>): Promise<void> {
    if (this.getState().sending) return;
    this.store.setState({ sending: true, message: noMessage });
    try {
      await request();
      this.store.setState({ message: { text: successText, tone: 'success' } });
      await this.loadTickets(false);
    } catch (error) {
      this.store.setState({ message: failureMessage(error) });
    }
    this.store.setState({ sending: false });
  }

  /** Clears the message once everything is up to date. */
  private async load(opensRecharge: boolean): Promise<boolean> {
    const { message } = this.getState();
    const isLoaded = await this.loadTickets(opensRecharge);
    if (isLoaded && this.getState().message === message) this.store.setState({ message: noMessage });
    return isLoaded;
  }

  /** The list, and the messages of the open ticket. */
  private async loadTickets(opensRecharge: boolean): Promise<boolean> {
    const load = ++this.loads;
    // A retry goes on with the wait of the first try.
    if (!this.getState().loadFailed) this.isWaiting = beginWait();
    const { isWaiting } = this;
    this.store.setState({ loading: true, notice: readPendingRechargeTicket() });
    let isLoaded = true;
    try {
      const tickets = ticketRecords(await this.client.listTickets());
      if (load !== this.loads) return false;
      const { notice, open: before, messages } = this.getState();
      // Its notice stays for a user who is writing a ticket, or reading another one.
      const recharge = opensRecharge && isWaiting() && notice && ticketOfPendingRecharge(tickets, notice);
      if (opensRecharge) this.knownRecharge = notice;
      const open = recharge || (tickets.find(({ key }) => key === before?.key) ?? before);
      this.store.setState({
        tickets,
        open,
        messages: open?.id === before?.id ? messages : null,
        loading: false,
        loadFailed: false,
      });
    } catch (error) {
      if (load !== this.loads) return false;
      this.store.setState({ loading: false, loadFailed: true });
      this.reportLoadFailure(error);
      isLoaded = false;
    }
    return (await this.loadMessages()) && isLoaded;
  }

  private async loadMessages(): Promise<boolean> {
    const id = this.getState().open?.id;
    if (!id) return true;
    const load = ++this.messageLoads;
    const isWanted = () => load === this.messageLoads && this.getState().open?.id === id;
    try {
      const messages = ticketMessages(await this.client.getTicket(id));
      if (isWanted()) this.store.setState({ messages, messagesFailed: false });
      return true;
    } catch (error) {
      if (!isWanted()) return true;
      this.store.setState({ messagesFailed: true });
      this.reportLoadFailure(error);
      return false;
    }
  }

  /** Keeps a success message: told only of the failure, the user would send the same ticket again. */
  private reportLoadFailure(error: unknown): void {
    const { message } = this.getState();
    const reason = failureMessage(error).text;
    if (message.tone === 'warning') return;
    this.store.setState({
      message:
        message.tone === 'success'
          ? { text: `${message.text}刷新失败：${reason}`, tone: 'warning' }
          : { text: `工单读取失败：${reason}`, tone: 'error' },
    });
  }
}
