/*
 * Plays short series of events through the reducer and compares the resulting turn, including the
 * identity of the parts that should not change.
 */
import { expect, test } from 'vitest';
import { isTurnFinished, newTurn, reduceTurnEvent } from './reduceTurnEvent';
import type { AgentStreamEvent } from './SseFrameParser';

/**
 * Events are numbered from 1 by position, since the reducer ignores a number it has already
 * passed. An event's own fields come last and could override that.
 */
const play = (events: object[]) =>
  events
    .map((event, index) => ({ turn_id: 't', seq: index + 1, ...event }) as AgentStreamEvent)
    .reduce(reduceTurnEvent, newTurn('t', 'c'));
const charge = (balance: string, ledger_version: number) => ({
  event: 'credit.charged',
  balance,
  ledger_version,
});

// In the second row only the first charge counts: the next has an older ledger version, and "1e3"
// and "-1" are not plain decimals. The number still advances to 4.
test.each([
  [[{ event: 'done' }], { status: 'failed' }],
  [[charge('12.50', 2), charge('9', 1), charge('1e3', 3), charge('-1', 4)], { balance: '12.50', seq: 4 }],
  [[{ event: 'tool.progress', run_id: 'r', percent: 140 }], { tools: [{ callId: 'r', percent: 100 }] }],
  [
    [
      { event: 'tool.local.required', call_id: 'c', run_id: 'r' },
      { event: 'tool.completed', run_id: 'r', result: { asset_ids: 'a' }, asset_ids: ['a'] },
    ],
    { status: 'running', tools: [{ status: 'done', result: { asset_ids: ['a'] } }] },
  ],
])('%j', (events, turn) => expect(play(events)).toMatchObject(turn));

test('a turn is finished after its done event, whatever the reason', () => {
  expect(isTurnFinished(play([{ event: 'message.started' }]))).toBe(false);
  expect(isTurnFinished(play([{ event: 'done', reason: 'cancelled' }]))).toBe(true);
});

test('streamed text leaves the tools untouched, so their cards do not render', () => {
  const before = play([{ event: 'tool.started', call_id: 'c' }]);
  const after = reduceTurnEvent(before, { event: 'message.delta', turn_id: 't', seq: 2, text: '好' });
  // toBe compares identity, so an equal copy of the list would fail.
  expect(after.tools).toBe(before.tools);
});
