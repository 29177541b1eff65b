import { createStore } from 'zustand/vanilla';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { ApiClient } from '../../api/ApiClient';
import { openExternalLink } from '../../api/openExternalLink';
import { uploadFiles } from '../../api/uploads/uploads';
import { currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { shareInFlight } from '../../base/shareInFlight';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { type Message, noMessage } from '../../ui/Tone';
import { filesKey, LostReplies } from '../LostReplies';
import { type PendingRechargeTicketNotice, rememberPendingRechargeTicket } from '../pendingRechargeTicket';
import { ticketIdsByTitle } from '../tickets/ticketRecords';
import {
  parseRechargeNotices,
  parseRechargePackages,
  type RechargeNotices,
  type RechargePackage,
  type RechargePackageGroup,
} from './parseRechargePackages';
import {
  draftRechargeTicket,
  RECHARGE_SUBMITTED,
  rechargeTicketBody,
  rechargeTicketFromReply,
} from './rechargeTicket';

export interface Payment {
  readonly step: 'awaitingProof' | 'submitting' | 'submitted';
  readonly ticket: PendingRechargeTicketNotice;
  readonly files: readonly File[];
  readonly message: Message;
}

export interface RechargeState {
  readonly loading: boolean;
  /** Of the latest load that ended. */
  readonly failed: boolean;
  readonly groups: readonly RechargePackageGroup[];
  readonly notices: RechargeNotices;
  /** The open payment dialog. */
  readonly payment: Payment | null;
  readonly sideMessage: Message;
}

/** What the user agrees to by paying. */
const TERMS = ['amountText', 'paymentAmount', 'pointsText', 'bonusText', 'validityText'] as const;
const TERMS_CHANGED: Message = { text: '套餐内容已更新，请核对后再付款。', tone: 'warning' };

const NO_PACKAGES = { groups: [], notices: parseRechargeNotices(null) };

/** The packages on offer, and one manual payment from its QR code to its ticket. */
export class Recharge {
  private readonly store = createStore<RechargeState>(() => ({
    loading: true,
    failed: false,
    ...NO_PACKAGES,
    payment: null,
    sideMessage: noMessage,
  }));
  private readonly scope = currentAccountScope();
  private readonly client: ApiClient;
  private readonly lostReplies = new LostReplies(scopedStorageKey('orvx.recharge.unanswered.v1', this.scope));
  /** By package and screenshots: the same screenshot is the same payment, also when the dialog was closed meanwhile. */
  private readonly submissions = new Map<string, Promise<PendingRechargeTicketNotice>>();

  constructor(client: ApiClient) {
    this.client = client;
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  /** False when it failed. */
  loadRechargePackages = shareInFlight(() => this.load());

  private async load(): Promise<boolean> {
    this.store.setState({ loading: true });
    const reply = await this.client.fetchRechargePackages().catch(() => null);
    const failed = reply === null;
    const { sideMessage } = this.getState();
    this.store.setState({
      loading: false,
      failed,
      // Someone who has paid must learn that the ticket was not sent.
      sideMessage: sideMessage.tone === 'error' ? sideMessage : noMessage,
      ...(failed
        ? NO_PACKAGES
        : { groups: parseRechargePackages(reply), notices: parseRechargeNotices(reply) }),
    });
    if (!failed) this.updatePayment();
    return !failed;
  }

  /** Prices and payment codes may have changed since the packages were loaded, so they are loaded again first. */
  openPayment = async (offer: RechargePackage): Promise<void> => {
    if (!(await this.loadRechargePackages())) return;
    const latest = this.offerOf(offer.packageId);
    const isUnchanged = latest?.canPurchaseFlag && TERMS.every((term) => latest[term] === offer[term]);
    this.store.setState(
      isUnchanged
        ? {
            payment: {
              step: 'awaitingProof',
              ticket: draftRechargeTicket(latest),
              files: [],
              message: noMessage,
            },
            sideMessage: {
              text: '请扫码付款并上传截图，上传截图后才会提交充值工单。',
              tone: 'neutral',
            },
          }
        : { sideMessage: TERMS_CHANGED },
    );
  };

  closePayment = (): void => this.store.setState({ payment: null });

  chooseProofs = (files: File[]): void => this.changePayment({ files, message: noMessage });

  openPaymentLink = (url: string): Promise<void> =>
    openExternalLink(url).catch(() =>
      this.changePayment({
        message: { text: '付款链接无法打开，请使用二维码付款或联系管理员。', tone: 'error' },
      }),
    );

  submitPaymentProof = async (): Promise<void> => {
    const { payment } = this.getState();
    if (payment?.step !== 'awaitingProof' || payment.files.length === 0) return;
    const draft = payment.ticket;
    // The dialog may be closed meanwhile, or opened for another package.
    const isStillOpen = () => this.getState().payment?.ticket === draft;
    this.changePayment({ step: 'submitting', message: noMessage });
    const request = `${draft.packageId} ${filesKey(payment.files)}`;
    try {
      const submission = this.submissions.get(request) ?? this.submitTicket(request, payment);
      this.submissions.set(request, submission);
      const ticket = await submission;
      const text = ticket.ticketId
        ? `充值工单 ${ticket.ticketId} 已提交，请等待管理员核对入账。`
        : RECHARGE_SUBMITTED;
      this.store.setState({ sideMessage: { text, tone: 'success' } });
      if (isStillOpen()) {
        this.changePayment({
          step: 'submitted',
          ticket,
          files: [],
          message: { text: RECHARGE_SUBMITTED, tone: 'success' },
        });
      }
    } catch (error) {
      this.submissions.delete(request);
      const message = failureMessage(error);
      if (isStillOpen()) this.changePayment({ step: 'awaitingProof', message });
      else this.store.setState({ sideMessage: { ...message, text: `充值工单提交失败：${message.text}` } });
    }
  };

  private async submitTicket(request: string, { ticket: draft, files }: Payment) {
    const urls = await uploadFiles(this.client, files, 'recharge_proof');
    const body = rechargeTicketBody(draft, urls);
    const reply = await withMinimumDuration(
      this.lostReplies.send(
        request,
        () => ticketIdsByTitle(this.client, body.title),
        () => this.client.createTicket(body),
      ),
    );
    const ticket = rechargeTicketFromReply(reply, draft);
    rememberPendingRechargeTicket(ticket, this.scope);
    return ticket;
  }

  private offerOf(packageId: string): RechargePackage | undefined {
    return this.getState()
      .groups.flatMap(({ packages }) => packages)
      .find((offer) => offer.packageId === packageId);
  }

  /** An open dialog shows the latest payment code, unless its user has already paid. */
  private updatePayment(): void {
    const { payment } = this.getState();
    if (payment?.step !== 'awaitingProof' || payment.files.length > 0) return;
    const latest = this.offerOf(payment.ticket.packageId);
    const ticket = latest?.canPurchaseFlag ? draftRechargeTicket(latest) : null;
    const isUnchanged = ticket?.paymentAmount === payment.ticket.paymentAmount;
    this.changePayment({
      ticket: ticket ?? payment.ticket,
      message: isUnchanged ? payment.message : TERMS_CHANGED,
    });
  }

  private changePayment(changes: Partial<Payment>): void {
    this.store.setState(({ payment }) => ({ payment: payment && { ...payment, ...changes } }));
  }
}
