/*
 * Holds the agent conversations of a service state, each with its context, references and turns.
 * References from a context change, a message or a finished tool all pass through `addReferences`,
 * so the same checks apply to each source. `toReply` builds the client's view from the turns at
 * the moment of the call, so messages, statuses and open local runs are not stored a second time.
 */
import { randomUUID } from 'node:crypto';
import { fields, isRecord, text } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Account } from '../state/Accounts';
import { checkReferences } from '../state/checkReferences';
import type { ServiceState } from '../state/ServiceState';
import { subjectState } from '../state/subjectState';
import type { Turn } from './Turn';

type Fields = Record<string, unknown>;

export interface Reference {
  asset_id: string;
  name: string;
  url: string;
  kind: 'image' | 'video';
  role: string;
}

export const conversations = subjectState(() => new Map<string, Conversation>());

export const conversationsOf = (state: ServiceState, account: Account): Conversation[] =>
  [...conversations(state).values()].filter(({ owner }) => owner === account);

export class Conversation {
  readonly id = `conv_${randomUUID()}`;
  readonly turns: Turn[] = [];
  /**
   * Keyed by asset id. Adding an id again replaces its entry but keeps its old place in the order.
   */
  readonly references = new Map<string, Reference>();
  readonly context: Fields = { settings: {}, instructions: '', selected_asset_ids: [] };
  readonly state: ServiceState;
  readonly owner: Account;
  readonly createdAt: string;
  title: string;

  constructor(state: ServiceState, owner: Account, title: string) {
    this.state = state;
    this.owner = owner;
    this.title = title;
    this.createdAt = state.clock.stamp();
  }

  /**
   * Follows the start of the latest turn; a change of context or a finished turn does not move it.
   */
  get updatedAt(): string {
    return this.turns.at(-1)?.createdAt ?? this.createdAt;
  }

  /** Replaces the given fields; `references` adds to the list. */
  changeContext(value: unknown): void {
    // A missing list adds nothing, but null does not get the default and is refused. The
    // references are checked before the assignment, so a refusal leaves the other fields as they
    // were. The merge is shallow: new `settings` replace the old ones as a whole.
    const { references = [], ...changes } = fields(value);
    this.addReferences(references);
    Object.assign(this.context, changes);
  }

  addReferences(value: unknown): Reference[] {
    // Both checks go through the whole list before the first entry is stored, so one bad entry
    // leaves the map unchanged.
    if (!Array.isArray(value) || !value.every(isReference)) throw new Refusal('badRequest', 'references');
    for (const { url } of value) checkReferences(this.state, this.owner, url);
    for (const reference of value) this.references.set(reference.asset_id, reference);
    return value;
  }

  toReply() {
    const { id, title, turns } = this;
    // A turn without events shows just the user's message, since its answer has not begun.
    // `latest_seq` is the event count, which equals the last event's `seq` because numbering
    // starts at 1. Local runs count as pending while they have no completion and their turn has
    // not ended.
    return {
      id,
      title,
      created_at: this.createdAt,
      updated_at: this.updatedAt,
      context: { ...this.context, references: [...this.references.values()] },
      messages: turns.flatMap(({ id: turnId, messageId, request, reply, createdAt, events }) => [
        { id: `${turnId}_user`, role: 'user', content: request.text, created_at: createdAt },
        ...(events.length > 0
          ? [{ id: messageId, role: 'assistant', content: reply, created_at: createdAt }]
          : []),
      ]),
      turns: turns.map((turn) => ({
        turn_id: turn.id,
        message_id: turn.messageId,
        status: turn.status,
        latest_seq: turn.events.length,
        client_request_id: turn.request.clientRequestId,
      })),
      pending_local_runs: turns.flatMap(({ localRuns, hasEnded }) =>
        hasEnded ? [] : localRuns.filter((run) => !run.completion).map((run) => ({ run_id: run.id })),
      ),
    };
  }
}

const isReference = (value: unknown): value is Reference =>
  isRecord(value) &&
  text(value.asset_id) !== '' &&
  text(value.url).startsWith('https://') &&
  (value.kind === 'image' || value.kind === 'video');
