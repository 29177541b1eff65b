import type { StoreApi } from 'zustand/vanilla';
import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { announceQuotaChange } from '../../api/quotaChange';
import type { AccountScope } from '../../base/accountScope';
import { type Message, noMessage } from '../../ui/Tone';
import type { AgentView } from '../conversation/AgentWorkspaceState';
import {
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
/** The service has not taken the message, so it may be sent again. */
const REFUSAL_STATUSES = [400, 401, 402, 403, 404, 413, 422];
const REFRESHING_EVENTS = ['tool.local.required', 'tool.completed', 'done'];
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
  /** Turns that a send stream is delivering: they need no stream of their own. */
  readonly #turnsOfSends = new Map<string, string>();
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
    try {
      reply = await client.send(conversationId, body, signal);
    } catch (error) {
      this.#streams.delete(key);
      if (!isCurrent()) return false;
      if (REFUSAL_STATUSES.includes(apiErrorStatus(error) ?? 0)) {
        forget();
        showFailure(error);
        return false;
      }
      this.#showInterruption(conversationId, error);
      void refresh(conversationId);
      return false;
    }
    if (!isCurrent()) return false;
    void refresh(conversationId, false);
    const reading = readEventStream(reply, (event) => {
      if (isCurrent() && !this.#turnsOfSends.has(key)) {
        this.#turnsOfSends.set(key, event.turn_id);
        if (results.expect(conversationId, event.turn_id)) forget();
      }
      this.#apply(conversationId, event);
    });
    void reading
      .catch((error) => signal.aborted || this.#showInterruption(conversationId, error))
      .then(() => {
        const turn = this.#context.store.getState().turns[this.#turnsOfSends.get(key) ?? ''];
        this.#streams.delete(key);
        this.#turnsOfSends.delete(key);
        if (!turn || !isTurnFinished(turn)) void refresh(conversationId);
      });
    return true;
  }

  /** Opens a stream for each listed turn that is unknown, unfinished or ahead of the page, newest first. */
  follow(conversationId: string, listed: AgentConversationDetail['turns'] = []): void {
    for (const { turn_id, id, status, latest_seq = 0 } of [...listed].reverse()) {
      const turnId = turn_id ?? id ?? '';
      const turn = this.#context.store.getState().turns[turnId];
      const isRunning = !turn || !(isTurnFinished(turn) || TERMINAL_TURN_STATUSES.has(status));
      if (!turn && TERMINAL_TURN_STATUSES.has(status)) this.#replayed.add(turnId);
      const isBehind = latest_seq > (this.#gate.get(turnId) ?? 0);
      if (turnId && (isRunning || isBehind)) void this.#openTurnStream(conversationId, turnId);
    }
  }

  close(): void {
    for (const stream of this.#streams.values()) stream.abort();
  }

  async #openTurnStream(conversationId: string, turnId: string): Promise<void> {
    const isFollowed = this.#streams.has(turnId) || [...this.#turnsOfSends.values()].includes(turnId);
    if (isFollowed || this.#streams.size >= MAX_STREAMS) return;
    const signal = this.#register(turnId);
    try {
      const reply = await this.#context.client.events(turnId, this.#gate.get(turnId) ?? 0, signal);
      await readEventStream(reply, (event) => this.#apply(conversationId, event));
    } catch (error) {
      if (!signal.aborted) this.#showInterruption(conversationId, error);
    } finally {
      this.#streams.delete(turnId);
    }
  }

  #register(key: string): AbortSignal {
    const controller = new AbortController();
    this.#streams.set(key, controller);
    return controller.signal;
  }

  #showInterruption(conversationId: string, error: unknown): void {
    this.#context.showFailure(error);
    this.#interruption = { conversationId, error: this.#context.store.getState().error };
  }

  #apply(conversationId: string, event: AgentStreamEvent): void {
    const { store, results, isCurrent, refresh } = this.#context;
    if (!isCurrent() || !advanceSeqGate(this.#gate, event)) return;
    const { turns, conversations, error } = store.getState();
    const turn = reduceTurnEvent(turns[event.turn_id] ?? newTurn(event.turn_id, conversationId), event);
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
    // A failed tool may have been refunded.
    if (ledgerVersion >= this.#ledgerVersion && ['credit.charged', 'tool.failed'].includes(event.event))
      announceQuotaChange();
    if (SAVING_EVENTS.includes(event.event)) void results.save(turn);
    if (REFRESHING_EVENTS.includes(event.event)) void refresh(conversationId, false);
  }
}
