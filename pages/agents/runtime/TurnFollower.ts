import type { StoreApi } from 'zustand/vanilla';
import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { isServiceRefusal } from '../../../contracts/errors/unknownOutcome';
import { announceQuotaChange } from '../../api/quotaChange';
import type { AccountScope } from '../../base/accountScope';
import { announce } from '../../base/announce';
import { type Message, noMessage } from '../../ui/Tone';
import type { AgentView } from '../conversation/AgentWorkspaceState';
import {
  type AgentTurnState,
  advanceSeqGate,
  isTurnFinished,
  newTurn,
  reduceTurnEvent,
  TERMINAL_TURN_STATUSES,
} from '../conversation/reduceTurnEvent';
import { type AgentStreamEvent, readEventStream } from '../conversation/SseFrameParser';
import type { AgentConversationDetail, AgentMessageRequest, AgentRuntimeClient } from './agentRuntimeClient';
import { withTurnText } from './mergeServerConversation';
import { pendingMessages } from './pendingMessages';
import type { TurnResults } from './TurnResults';

const MAX_STREAMS = 8;
/** With these answers of its own, the service has not taken the message, so it may be sent again. */
const REFUSAL_STATUSES = [400, 401, 402, 403, 404, 413, 422];
const REFRESHING_EVENTS = ['tool.local.required', 'tool.completed', 'done'];
const END_WORDS: { readonly [status: string]: string } = { done: '已回复', stopped: '已停止' };
const SAVING_EVENTS = ['tool.completed', 'tool.failed', 'done'];

interface FollowerContext {
  client: AgentRuntimeClient;
  store: StoreApi<AgentView>;
  results: TurnResults;
  scope: AccountScope;
  isCurrent(): boolean;
  showFailure(error: unknown): void;
  refresh(conversationId: string, withStreams?: boolean): Promise<void>;
}

/** Owns the open event streams and applies their events to the turns, each once and in order. */
export class TurnFollower {
  readonly #context: FollowerContext;
  readonly #gate = new Map<string, number>();
  readonly #streams = new Map<string, AbortController>();
  /** The conversation of each turn for which there was no stream left at the last refresh. */
  readonly #waiting = new Map<string, string>();
  /** Turns that a send stream is delivering: they need no stream of their own. */
  readonly #turnsOfSends = new Map<string, string>();
  /** Sends without an answer. */
  readonly #unanswered = new Set<string>();
  /** The last event of each turn that was behind at the last refresh. */
  readonly #behindAt = new Map<string, number>();
  /** Turns that had ended before the page saw them. The balance in their events is out of date. */
  readonly #replayed = new Set<string>();
  #ledgerVersion = 0;
  /** The error line that a broken stream left, and the conversation whose next event clears it. */
  #interruption: { conversationId: string; error: Message } | null = null;

  constructor(context: FollowerContext) {
    this.#context = context;
  }

  /** Sends a journalled message. Resolves when the service has answered; the reply goes on streaming. */
  async sendPendingMessage(conversationId: string, body: AgentMessageRequest): Promise<boolean> {
    const { client, results, scope, isCurrent, showFailure, refresh } = this.#context;
    const key = `request:${body.client_request_id}`;
    const signal = this.#register(key);
    const forget = () => pendingMessages.remove([body.client_request_id], scope);
    let reply: Response;
    this.#unanswered.add(key);
    try {
      reply = await client.send(conversationId, body, signal);
    } catch (error) {
      this.#streams.delete(key);
      const { client_request_id: id } = body;
      const isRefused = REFUSAL_STATUSES.includes(apiErrorStatus(error) ?? 0) && isServiceRefusal(error, id);
      if (isRefused && !isCurrent()) pendingMessages.endRefused(id, scope);
      if (!isCurrent()) return false;
      // The message has been found on the service; its turn gets a stream of its own.
      if (!this.#unanswered.has(key)) return true;
      if (isRefused) {
        forget();
        showFailure(error);
        return false;
      }
      this.#showInterruption(conversationId, error);
      void refresh(conversationId);
      return false;
    } finally {
      this.#unanswered.delete(key);
    }
    if (!isCurrent()) return false;
    announce('Vessa Agent：已发送');
    void refresh(conversationId, false);
    const reading = readEventStream(reply, (event) => {
      if (isCurrent() && !this.#turnsOfSends.has(key)) {
        this.#turnsOfSends.set(key, event.turn_id);
        if (results.expect(conversationId, event.turn_id)) forget();
      }
      this.#apply(conversationId, event);
    });
    void reading
      .catch((error) => {
        if (!signal.aborted) this.#showInterruption(conversationId, error, this.#turnsOfSends.get(key));
      })
      .then(() => {
        const turn = this.#context.store.getState().turns[this.#turnsOfSends.get(key) ?? ''];
        this.#streams.delete(key);
        this.#turnsOfSends.delete(key);
        if (!turn || !isTurnFinished(turn)) void refresh(conversationId);
      });
    return true;
  }

  /** Ends the wait for the answer to a message that was looked up meanwhile. */
  stopWaiting(requestId: string, outcome: 'arrived' | 'missing'): void {
    const key = `request:${requestId}`;
    if (!this.#unanswered.has(key)) return;
    if (outcome === 'arrived') this.#unanswered.delete(key);
    this.#streams.get(key)?.abort();
  }

  /** Opens a stream for each listed turn that is unknown, unfinished or ahead of the page, newest first. */
  follow(conversationId: string, listed: AgentConversationDetail['turns'] = []): void {
    this.#waiting.clear();
    for (const { turn_id, id, status, latest_seq = 0 } of [...listed].reverse()) {
      const turnId = turn_id ?? id ?? '';
      const turn = this.#context.store.getState().turns[turnId];
      const isRunning = !turn || !(isTurnFinished(turn) || TERMINAL_TURN_STATUSES.has(status));
      if (!turn && TERMINAL_TURN_STATUSES.has(status)) this.#replayed.add(turnId);
      const seq = this.#gate.get(turnId) ?? 0;
      const isBehind = latest_seq > seq;
      // An open connection can fall silent without ending.
      if (isBehind && this.#behindAt.get(turnId) === seq) this.#closeStreamsOf(turnId);
      if (isBehind) this.#behindAt.set(turnId, seq);
      else this.#behindAt.delete(turnId);
      if (turnId && (isRunning || isBehind)) void this.#openTurnStream(conversationId, turnId);
    }
  }

  close(): void {
    for (const stream of this.#streams.values()) stream.abort();
  }

  #closeStreamsOf(turnId: string): void {
    const sends = [...this.#turnsOfSends].flatMap(([key, id]) => (id === turnId ? key : []));
    for (const key of [turnId, ...sends]) {
      this.#streams.get(key)?.abort();
      this.#streams.delete(key);
      this.#turnsOfSends.delete(key);
    }
  }

  async #openTurnStream(conversationId: string, turnId: string): Promise<void> {
    const isFollowed = this.#streams.has(turnId) || [...this.#turnsOfSends.values()].includes(turnId);
    if (isFollowed) return;
    if (this.#streams.size >= MAX_STREAMS) return void this.#waiting.set(turnId, conversationId);
    const signal = this.#register(turnId);
    // The conversation already has the text of a turn that had ended: its events are applied in one step.
    const isReplay = this.#replayed.has(turnId) && !this.#context.store.getState().turns[turnId];
    const events: AgentStreamEvent[] = [];
    let isRead = false;
    try {
      const reply = await this.#context.client.events(turnId, this.#gate.get(turnId) ?? 0, signal);
      await readEventStream(reply, (event) => {
        if (!isReplay) return this.#apply(conversationId, event);
        events.push(event);
        // The stream is slow, not silent.
        this.#behindAt.delete(turnId);
      });
      if (events.length > 0) this.#apply(conversationId, ...events);
      isRead = true;
    } catch (error) {
      if (!signal.aborted) this.#showInterruption(conversationId, error, turnId);
    } finally {
      if (this.#streams.get(turnId)?.signal === signal) this.#streams.delete(turnId);
    }
    if (isRead && this.#context.isCurrent()) this.#openNext();
  }

  #openNext(): void {
    const [next] = this.#waiting;
    if (!next) return;
    const [turnId, conversationId] = next;
    this.#waiting.delete(turnId);
    this.#behindAt.delete(turnId);
    void this.#openTurnStream(conversationId, turnId);
  }

  #register(key: string): AbortSignal {
    const controller = new AbortController();
    this.#streams.set(key, controller);
    return controller.signal;
  }

  #showInterruption(conversationId: string, error: unknown, turnId = ''): void {
    const turn = this.#context.store.getState().turns[turnId];
    // The stream broke after its last event.
    if (turn && isTurnFinished(turn)) return;
    this.#context.showFailure(error);
    this.#interruption = { conversationId, error: this.#context.store.getState().error };
  }

  /** All events are of one turn. Those before an unusable one count: they are not sent again. */
  #apply(conversationId: string, ...received: AgentStreamEvent[]): void {
    const { store, isCurrent } = this.#context;
    const [first] = received;
    if (!first || !isCurrent()) return;
    let turn = store.getState().turns[first.turn_id] ?? newTurn(first.turn_id, conversationId);
    const events: AgentStreamEvent[] = [];
    try {
      for (const event of received) {
        if (!advanceSeqGate(this.#gate, event)) continue;
        turn = reduceTurnEvent(turn, event);
        events.push(event);
      }
    } finally {
      if (events.length > 0) this.#show(turn, events);
    }
  }

  #show(turn: AgentTurnState, events: readonly AgentStreamEvent[]): void {
    const { store, results, refresh } = this.#context;
    const { turns, conversations, error } = store.getState();
    const { conversationId } = turn;
    const has = (names: readonly string[]) => events.some(({ event }) => names.includes(event));
    const { balance, ledgerVersion = 0 } = turn;
    const hasNewestBalance =
      balance !== undefined && ledgerVersion >= this.#ledgerVersion && !this.#replayed.has(turn.id);
    if (hasNewestBalance) this.#ledgerVersion = ledgerVersion;
    const isRecovered =
      this.#interruption?.conversationId === conversationId && this.#interruption.error === error;
    if (isRecovered) this.#interruption = null;
    store.setState({
      turns: { ...turns, [turn.id]: turn },
      conversations: conversations.map((conversation) => withTurnText(conversation, turn)),
      ...(hasNewestBalance && { balance }),
      ...(isRecovered && { error: noMessage }),
    });
    // What failed of a tool's results is refunded.
    if (ledgerVersion >= this.#ledgerVersion && has(['credit.charged', 'tool.completed', 'tool.failed']))
      announceQuotaChange();
    if (has(['done']) && !this.#replayed.has(turn.id))
      announce(`Vessa Agent：${END_WORDS[turn.status] ?? '本次未完成'}`);
    if (has(SAVING_EVENTS)) void results.save(turn);
    if (has(REFRESHING_EVENTS)) void refresh(conversationId, false);
  }
}
