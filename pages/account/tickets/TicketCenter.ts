import { createStore } from 'zustand/vanilla';
import { shallow } from 'zustand/vanilla/shallow';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { asPlainObject } from '../../../contracts/values/records';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { uploadFiles } from '../../api/uploads/uploads';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { type Message, noMessage } from '../../ui/Tone';
import { failureMessage } from '../failureMessage';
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
  ticketMessages,
  ticketOfPendingRecharge,
  ticketRecords,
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
  title: '生成失败',
  content: '',
  relatedTaskId: '',
  files: [],
  attachLog: true,
};
const EMPTY_REPLY: ReplyDraft = { content: '', files: [] };

export const openReply = ({ open, replies }: TicketCenterState): ReplyDraft =>
  (open && replies[open.id]) ?? EMPTY_REPLY;

/** Throws for a refusal, which may arrive with status 200. A double click sends once. */
async function accepted(sending: Promise<unknown>): Promise<void> {
  const { success, message } = asPlainObject(await withMinimumDuration(sending));
  if (success === false) throw new Error(String(message ?? ''));
}

/** The account's support tickets, the open one, and the forms that add to them. */
export class TicketCenter {
  private readonly store = createStore<TicketCenterState>(() => ({
    tickets: [],
    notice: null,
    open: null,
    messages: null,
    messagesFailed: false,
    draft: EMPTY_DRAFT,
    replies: {},
    loading: true,
    loadFailed: false,
    sending: false,
    message: noMessage,
  }));
  private readonly client: ApiClient;
  private readonly session: AccountSession;
  private loads = 0;

  constructor(client: ApiClient, session: AccountSession) {
    this.client = client;
    this.session = session;
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  /** Each time the page is shown: support may have answered. Only a new recharge changes which ticket is open. */
  show = (): Promise<void> => {
    this.store.setState({ message: noMessage });
    return this.loadTickets(!shallow(readPendingRechargeTicket(), this.getState().notice));
  };

  refresh = (): Promise<void> => {
    this.store.setState({ message: noMessage });
    return this.loadTickets(true);
  };

  openTicket = (open: TicketRecord | null): Promise<void> => {
    this.store.setState({ open, messages: null, message: noMessage });
    return this.loadMessages();
  };

  dismissNotice = (): void => {
    clearPendingRechargeTicket();
    this.store.setState({ notice: null });
  };

  changeDraft = (changes: Partial<TicketDraft>): void =>
    this.store.setState(({ draft }) => ({ draft: { ...draft, ...changes } }));

  changeType = (type: string): void => this.changeDraft({ type, attachLog: ticketNeedsDiagnosticLog(type) });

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
      await accepted(composeFormTicket(this.client, this.session, draft).then(this.client.createTicket));
      this.store.setState({ draft: EMPTY_DRAFT });
    });

  submitFailedTaskTicket = (task: GenerationTask): Promise<void> =>
    this.send('失败工单已提交。', () =>
      accepted(composeFailedTaskTicket(this.client, this.session, task).then(this.client.createTicket)),
    );

  sendTicketReply = (): Promise<void> =>
    this.send('回复已提交。', async () => {
      const { open } = this.getState();
      const { content, files } = openReply(this.getState());
      if (!open || !content.trim()) throw new UserRefusal('请先选择工单并填写回复内容。');
      const attachments = await uploadFiles(this.client, files, 'ticket_attachment');
      await accepted(this.client.replyTicket(open.id, { content: content.trim(), attachments }));
      this.store.setState(({ replies }) => ({ replies: { ...replies, [open.id]: EMPTY_REPLY } }));
    });

  private async send(successText: string, request: () => Promise<void>): Promise<void> {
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

  private async loadTickets(opensRecharge: boolean): Promise<void> {
    const load = ++this.loads;
    this.store.setState({ loading: true, loadFailed: false, notice: readPendingRechargeTicket() });
    try {
      const tickets = ticketRecords(await this.client.listTickets());
      if (load !== this.loads) return;
      const { notice, open: before, messages } = this.getState();
      const recharge = opensRecharge && notice && ticketOfPendingRecharge(tickets, notice);
      const open = recharge || (tickets.find(({ key }) => key === before?.key) ?? before);
      this.store.setState({
        tickets,
        open,
        messages: open?.id === before?.id ? messages : null,
        loading: false,
      });
    } catch (error) {
      if (load === this.loads) this.store.setState({ loading: false, loadFailed: true });
      this.reportLoadFailure(error);
    }
    await this.loadMessages();
  }

  private async loadMessages(): Promise<void> {
    const id = this.getState().open?.id;
    if (!id) return;
    const isStillOpen = () => this.getState().open?.id === id;
    this.store.setState({ messagesFailed: false });
    try {
      const messages = ticketMessages(await this.client.getTicket(id));
      if (isStillOpen()) this.store.setState({ messages });
    } catch (error) {
      if (!isStillOpen()) return;
      this.store.setState({ messagesFailed: true });
      this.reportLoadFailure(error);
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
