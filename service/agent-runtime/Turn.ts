import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import type { AppliedScenario } from '../scenarios/ScenarioBook';
import type { Reference } from './Conversation';

type Fields = Record<string, unknown>;

export interface TurnRequest {
  clientRequestId: string;
  text: string;
  references: Reference[];
  settings: Fields;
  /** A skill that the turn asks the client's computer for, whatever the text says. */
  localSkill: string | null;
  /** The scenarios of the message, which decide what becomes of its task. */
  scenarios: AppliedScenario[];
}

export interface LocalRun {
  id: string;
  skill: string;
  args: Fields;
  claim?: { deviceId: string; token: string; deadline: string };
  completion?: Fields;
}

/** The answer to one message: a numbered list of events that any number of streams can follow. */
export class Turn {
  readonly id = `turn_${randomUUID()}`;
  readonly messageId = `msg_${randomUUID()}`;
  readonly events: Fields[] = [];
  readonly localRuns: LocalRun[] = [];
  readonly request: TurnRequest;
  readonly createdAt: string;
  /** Emits `change` after every event and every completed local run. */
  readonly changes = new EventEmitter().setMaxListeners(0);
  status = 'queued';
  reply = '';
  hasEnded = false;

  constructor(request: TurnRequest, createdAt: string) {
    this.request = request;
    this.createdAt = createdAt;
  }

  emit(event: string, facts: Fields = {}): void {
    if (this.hasEnded) return;
    this.events.push({ event, turn_id: this.id, seq: this.events.length + 1, ...facts });
    if (event === 'message.delta') this.reply += facts.text;
    this.hasEnded = event === 'done';
    this.status = this.hasEnded ? String(facts.reason) : 'running';
    this.changes.emit('change');
  }

  /** Resolves once the condition holds or the turn has ended. */
  async until(holds: () => unknown = () => false): Promise<void> {
    while (!this.hasEnded && !holds()) await once(this.changes, 'change');
  }
}
