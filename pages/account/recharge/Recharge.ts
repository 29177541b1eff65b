import { createStore } from 'zustand/vanilla';
import { asPlainObject } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { openExternalLink } from '../../api/openExternalLink';
import { nestedRecord } from '../../api/taskReply';
import { uploadFiles } from '../../api/uploads/uploads';
import { currentAccountScope } from '../../base/accountScope';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { type Message, noMessage } from '../../ui/Tone';
import { failureMessage } from '../failureMessage';
import { type PendingRechargeTicketNotice, rememberPendingRechargeTicket } from '../pendingRechargeTicket';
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
  readonly step: 'loading' | 'loaded' | 'failed';
  readonly groups: readonly RechargePackageGroup[];
  readonly notices: RechargeNotices;
  /** The open payment dialog. */
  readonly payment: Payment | null;
  readonly sideMessage: Message;
}

const NO_PACKAGES = { groups: [], notices: parseRechargeNotices(null) };

/** The packages on offer, and one manual payment from its QR code to its ticket. */
export class Recharge {
  private readonly store = createStore<RechargeState>(() => ({
    step: 'loading',
    ...NO_PACKAGES,
    payment: null,
    sideMessage: noMessage,
  }));
  private readonly scope = currentAccountScope();
  private readonly client: ApiClient;

  constructor(client: ApiClient) {
    this.client = client;
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  loadRechargePackages = async (): Promise<void> => {
    this.store.setState({ step: 'loading', sideMessage: noMessage });
    const reply = await this.client.fetchRechargePackages().catch(() => ({ success: false }));
    const failed = [asPlainObject(reply), nestedRecord(reply, 'data')].some(
      ({ success }) => success === false,
    );
    this.store.setState(
      failed
        ? { step: 'failed', ...NO_PACKAGES }
        : { step: 'loaded', groups: parseRechargePackages(reply), notices: parseRechargeNotices(reply) },
    );
  };

  openPayment = (offer: RechargePackage): void =>
    this.store.setState({
      payment: { step: 'awaitingProof', ticket: draftRechargeTicket(offer), files: [], message: noMessage },
      sideMessage: { text: '请扫码付款并上传截图，上传截图后才会提交充值工单。', tone: 'neutral' },
    });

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
    try {
      const urls = await uploadFiles(this.client, payment.files, 'recharge_proof');
      const ticket = rechargeTicketFromReply(
        await withMinimumDuration(this.client.createTicket(rechargeTicketBody(draft, urls))),
        draft,
      );
      rememberPendingRechargeTicket(ticket, this.scope);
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
      if (isStillOpen()) this.changePayment({ step: 'awaitingProof', message: failureMessage(error) });
      else this.store.setState({ sideMessage: failureMessage(error) });
    }
  };

  private changePayment(changes: Partial<Payment>): void {
    this.store.setState(({ payment }) => ({ payment: payment && { ...payment, ...changes } }));
  }
}
