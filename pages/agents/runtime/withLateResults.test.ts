import { expect, test } from 'vitest';
import type { AgentAssetRef } from '../conversation/agentAssets';
import { type AgentTurnState, newTurn } from '../conversation/reduceTurnEvent';
import { toolResultMedia } from '../conversation/toolResultMedia';
import { withLateResults } from './withLateResults';

const step = { callId: 'c', runId: 'r', name: 'image_generate', args: {} };
const url = (id: string) => `https://cdn.test/${id}.png`;
const turnOf = (id: string, tool: object, reason = 'stopped'): AgentTurnState => ({
  ...newTurn(id, 'chat'),
  seq: 3,
  reason,
  tools: [{ ...step, status: 'running', ...tool }],
});
const done = turnOf('done', { status: 'done', result: { result_urls: [url('x')] } }, 'completed');
const note = { conversationId: 'chat', outputDir: '', businessMode: 'domestic', since: 0 } as const;

test.each([
  ['the stopped turn that waits', [done, turnOf('a', {})], [], { a: ['1', '2'] }],
  [
    'the second, since the first has its own',
    [turnOf('a', {}), turnOf('b', {})],
    [
      { ...note, turnId: 'a', lateIds: ['1'] },
      { ...note, turnId: 'b' },
    ],
    { a: ['1'], b: ['2'] },
  ],
  [
    'the turn that has got the first of them, not to one that was stopped on another computer',
    [turnOf('other', {}), turnOf('a', {})],
    [{ ...note, turnId: 'a', lateIds: ['1'] }],
    { a: ['1', '2'] },
  ],
  [
    'the turn that had shown some before it was stopped',
    [turnOf('a', { result: { result_urls: [url('1')], asset_ids: ['1'] } })],
    [{ ...note, turnId: 'a' }],
    { a: ['1', '2'] },
  ],
  [
    'none while another turn may still report them',
    [turnOf('a', {}), { ...turnOf('b', {}), reason: undefined }],
    [],
    {},
  ],
])('results that arrive late go to %s', (_, turns, noted, expected) => {
  const assets = ['x', '1', '2'].map((id) => ({ id, url: url(id), kind: 'image', role: 'result', name: id }));
  const isReported = turns.includes(done);
  const given = withLateResults(
    Object.fromEntries(turns.map((turn) => [turn.id, turn])),
    turns.map(({ id, status }) => ({ id, status, latest_seq: 3 })),
    (isReported ? assets : assets.slice(1)) as AgentAssetRef[],
    noted,
  );
  const ids = given.map(({ id, tools }) => [id, tools.flatMap(toolResultMedia).map((medium) => medium.id)]);
  expect(Object.fromEntries(ids)).toEqual(expected);
});
