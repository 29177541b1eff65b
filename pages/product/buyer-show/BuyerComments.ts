import { createStore } from 'zustand/vanilla';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { asPlainObject } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { repeatLostOrders } from '../../api/transport/repeatLostOrders';
import { accountWide, scopedStorageKey } from '../../base/accountScope';
import { announce, announced } from '../../base/announce';
import { readStoredJson } from '../../base/readStoredJson';
import { makeClientRequestId } from '../../base/requestIds';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { TaskLifecycleEvent } from '../../tasks/generation-v2/TaskLifecycleEvent';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { type Message, noMessage } from '../../ui/Tone';
import { copyWithNotice } from '../copywriting/copyWithNotice';
import { buyerCommentRequest, parseBuyerComment } from './buyerComment';

export interface BuyerCommentCard {
  readonly status: 'submitting' | 'succeeded' | 'failed';
  readonly body: string;
  /** Why it failed. */
  readonly message: Message;
  /** The outcome of the last copy. */
  readonly actionMessage: Message;
}

const newCard: BuyerCommentCard = {
  status: 'submitting',
  body: '',
  message: noMessage,
  actionMessage: noMessage,
};

type CommentApi = Pick<ApiClient, 'generateContentPackage'>;

const KEY = 'orvx.buyerShow.comments.v1';
/** As many as the page shows sets. */
const MOST = 30;

/**
 * The comments of one page, by the id of their picture task. They are paid for, and the service has no list of them, so
 * the texts are kept as the user has edited them.
 */
export class BuyerComments {
  /** A comment also reaches its owner's storage when another account has signed in meanwhile. */
  private readonly key = scopedStorageKey(KEY);
  private readonly store = createStore(() => this.stored());
  /** The sets that get a comment. */
  private readonly wanted = new Set<string>();

  getState = this.store.getState;
  subscribe = this.store.subscribe;

  want(taskId: string, isWanted: boolean): void {
    if (isWanted) this.wanted.add(taskId);
    else this.wanted.delete(taskId);
  }

  /** A comment is requested once the service has accepted its set. */
  onEvent(api: CommentApi, { state, task }: TaskLifecycleEvent): void {
    // A comment costs points, so a set gets only one.
    if ((state === 'accepted' || state === 'result_ready') && this.wanted.delete(task.id))
      void this.requestBuyerComment(api, task);
  }

  /** Orders a failed comment again. */
  async retry(api: CommentApi, task: GenerationTask): Promise<void> {
    if (this.getState()[task.id]?.status === 'failed') await this.requestBuyerComment(api, task);
  }

  private async requestBuyerComment(api: CommentApi, { id: taskId, details }: GenerationTask): Promise<void> {
    this.change(taskId, { status: 'submitting', message: noMessage });
    try {
      const { 商品名称: productName = '', 商品类目: category = '', 场景: scene = '' } = details ?? {};
      const id = makeClientRequestId('domestic-buyer-show-comment');
      const request = buyerCommentRequest({ productName, category, scene }, id);
      const body = await repeatLostOrders(request, async (order) =>
        parseBuyerComment(await api.generateContentPackage(order)),
      );
      this.change(taskId, { status: 'succeeded', body });
      announce('买家秀生成：评语已生成');
    } catch (error) {
      this.change(taskId, {
        status: 'failed',
        message: announced('买家秀生成：评语', failureMessage(error)),
      });
    }
  }

  edit(taskId: string, body: string): void {
    this.change(taskId, { body, actionMessage: noMessage });
  }

  async copy(taskId: string): Promise<void> {
    const actionMessage = await copyWithNotice('评语', this.getState()[taskId]?.body ?? '');
    this.change(taskId, { actionMessage });
  }

  private change(taskId: string, changes: Partial<BuyerCommentCard>): void {
    this.store.setState((cards) => ({ [taskId]: { ...newCard, ...cards[taskId], ...changes } }));
    if (changes.body === undefined) return;
    const { [taskId]: _, ...others } = this.texts();
    const newest = [...Object.entries(others), [taskId, changes.body]].slice(-MOST);
    writeIfRoom(this.key, JSON.stringify(Object.fromEntries(newest)));
  }

  private texts() {
    return asPlainObject(readStoredJson(this.key));
  }

  private stored(): Readonly<Record<string, BuyerCommentCard>> {
    const cards = Object.entries(this.texts()).map(([taskId, body]) => {
      const card: BuyerCommentCard = { ...newCard, status: 'succeeded', body: String(body) };
      return [taskId, card];
    });
    return Object.fromEntries(cards);
  }
}

export const buyerComments = accountWide(() => new BuyerComments());
