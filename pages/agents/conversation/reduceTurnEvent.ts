/*
 * Builds the state of a turn from its stream events, one at a time and without changing the state
 * it is given. Message, charge and done events are handled directly; the others are treated as
 * tool events, which update or add one tool call and then settle whether the turn waits for a
 * local step. The sequence gate is separate: it reports gaps, whereas the reducer only skips
 * numbers it has already passed.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { safeUserMessage } from '../../../contracts/errors/safeUserMessage';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import type { MessageReason } from '../../ui/Tone';
import type { AgentStreamEvent } from './SseFrameParser';

export interface AgentToolCall {
  callId: string;
  runId: string;
  name: string;
  status: string;
  args: PlainRecord;
  note?: string;
  percent?: number;
  result?: PlainRecord;
  error?: string;
  /** Of the error. */
  errorReason?: MessageReason;
}

export interface AgentTurnState {
  id: string;
  conversationId: string;
  text: string;
  status: string;
  tools: AgentToolCall[];
  seq: number;
  messageId?: string;
  balance?: string;
  ledgerVersion?: number;
  /** Set by the `done` event. */
  reason?: string;
}

export const TERMINAL_TURN_STATUSES = new Set(['done', 'completed', 'stopped', 'failed', 'max_rounds']);

/**
 * Goes by the reason rather than the status, because a done event always leaves a non-empty
 * reason.
 */
export const isTurnFinished = ({ reason }: Pick<AgentTurnState, 'reason'>): boolean => reason !== undefined;

export const newTurn = (id: string, conversationId: string): AgentTurnState => ({
  id,
  conversationId,
  text: '',
  status: 'running',
  tools: [],
  seq: 0,
});

/** True for the next event of its turn, which is recorded; false for a repeat. Throws after a gap. */
export function advanceSeqGate(gate: Map<string, number>, { turn_id, seq }: AgentStreamEvent): boolean {
  // A new turn starts from 0, so its first event must be number 1. After 3, another 3 gives false,
  // 4 is recorded, and 5 throws and leaves the gate at 3.
  const last = gate.get(turn_id) ?? 0;
  if (seq <= last) return false;
  if (seq !== last + 1) throw new UserRefusal('部分事件缺失，正在恢复记录');
  gate.set(turn_id, seq);
  return true;
}

/**
 * Objects, arrays, null and undefined become an empty text; numbers and booleans are written out.
 */
const textOf = (value: unknown): string => (typeof value === 'object' ? '' : String(value ?? ''));

/** Unchanged tools keep their identity, so that streamed text does not render their cards. */
export function reduceTurnEvent(before: AgentTurnState, event: AgentStreamEvent): AgentTurnState {
  // Returning the same object lets callers see that nothing changed.
  if (event.seq <= before.seq) return before;
  const turn = { ...before, seq: event.seq };
  switch (event.event) {
    case 'message.started':
      return { ...turn, messageId: textOf(event.message_id), status: 'running' };
    case 'message.delta':
      return typeof event.text === 'string' ? { ...turn, text: turn.text + event.text } : turn;
    case 'credit.charged': {
      const { balance } = event;
      const ledgerVersion = Number(event.ledger_version);
      // An equal version is accepted but an older one is not, so a late event cannot bring back an
      // earlier balance. A missing version becomes NaN and fails.
      const isNewer = Number.isSafeInteger(ledgerVersion) && ledgerVersion >= (turn.ledgerVersion ?? 0);
      const isDecimal = typeof balance === 'string' && /^\d+(\.\d+)?$/.test(balance);
      return isNewer && isDecimal ? { ...turn, balance, ledgerVersion } : turn;
    }
    case 'done': {
      // A turn that ends without a reason counts as failed.
      const reason = textOf(event.reason) || 'failed';
      return { ...turn, reason, status: reason === 'completed' ? 'done' : reason };
    }
    default:
      return withToolEvent(turn, event);
  }
}

function withToolEvent(turn: AgentTurnState, event: AgentStreamEvent): AgentTurnState {
  const runId = textOf(event.run_id);
  // A call known only by its run goes under the run id.
  const callId = textOf(event.call_id) || runId;
  if (!callId) throw new UserRefusal('工具事件缺少调用编号');
  // Later events may name just the run, so either id can match. Without the test for an empty run
  // id, all tools that have none would match each other.
  const known = turn.tools.find((tool) => tool.callId === callId || (runId !== '' && tool.runId === runId));
  const name = textOf(event.tool) || textOf(event.skill);
  // Later spreads win: the known call first, then a newly given run id, then what the event
  // changes. Name and arguments stay as the first event gave them.
  const tool = {
    ...(known ?? { callId, runId, name, status: 'running', args: asPlainObject(event.args) }),
    ...(runId && { runId }),
    ...toolChanges(event),
  };
  const tools = known ? turn.tools.map((other) => (other === known ? tool : other)) : [...turn.tools, tool];
  // The turn waits only for as long as one of its tools does.
  if (tools.some(({ status }) => status === 'awaiting_local'))
    return { ...turn, tools, status: 'awaiting_local' };
  // Only a waiting turn goes back to running; a status such as done is not reopened by a late tool
  // event.
  return { ...turn, tools, status: turn.status === 'awaiting_local' ? 'running' : turn.status };
}

function toolChanges(event: AgentStreamEvent): Partial<AgentToolCall> {
  // A copy, because completion may add lists to it and the event must stay as it was.
  const result = { ...asPlainObject(event.result) };
  // Without a result in the event the key is left out, so the spread keeps the earlier one.
  const givenResult = event.result === undefined ? {} : { result };
  const { percent, error } = event;
  switch (event.event) {
    case 'tool.local.required':
      return { status: 'awaiting_local' };
    case 'tool.progress':
      // A percentage is held between 0 and 100, so 140 becomes 100. One that is not a finite
      // number is left out and the former value stays.
      return {
        status: 'running',
        note: safeUserMessage(textOf(event.note), ''),
        ...givenResult,
        ...(Number.isFinite(percent) && { percent: Math.min(100, Math.max(0, Number(percent))) }),
      };
    case 'tool.completed':
      // Lists may stand beside the result instead of in it. A result whose asset_ids is the text
      // "a" takes the event's list ["a"], while a list already inside the result wins.
      for (const key of ['asset_ids', 'result_urls']) {
        if (!Array.isArray(result[key]) && Array.isArray(event[key])) result[key] = event[key];
      }
      // The explicit undefined overwrites the error text of an earlier failure when spread over
      // the call.
      return { status: 'done', result, error: undefined };
    case 'tool.failed': {
      // The error can be a plain text or an object with a message.
      const message = typeof error === 'string' ? error : textOf(asPlainObject(error).message);
      const { text, reason } = failureMessage(message, '本步骤未完成');
      return { status: 'failed', ...givenResult, error: text, errorReason: reason };
    }
    default:
      return {};
  }
}
