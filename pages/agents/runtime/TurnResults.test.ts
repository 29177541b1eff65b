import { afterEach, expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { memoryStorage } from '../../api/testing/openTestPage';
import { enterSurroundings, surroundings } from '../../base/surroundings';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { emptyAgentView } from '../conversation/AgentWorkspaceState';
import { newTurn } from '../conversation/reduceTurnEvent';
import { TurnResults } from './TurnResults';

afterEach(() => enterSurroundings());

test('pictures that a stopped turn delivers one after the other become one file each', async () => {
  const { now, after, randomUuid } = surroundings;
  const storages = { storage: memoryStorage(), windowStorage: memoryStorage() };
  enterSurroundings({ now, after, randomUuid, events: new EventTarget(), ...storages });
  const host = fakeSaving();
  const results = new TurnResults(
    createStore(() => emptyAgentView),
    'actor-7',
    'domestic',
  );
  const stoppedWith = (...names: string[]) => ({
    ...newTurn('t', 'chat'),
    reason: 'stopped',
    tools: [
      {
        ...{ callId: 'c', runId: 'r', name: 'outfit_generate', status: 'running', args: {} },
        result: { result_urls: names.map((name) => `https://cdn.test/${name}.png`), asset_ids: names },
      },
    ],
  });
  results.expect('chat', 't');
  await Promise.all([results.save(stoppedWith('1')), results.save(stoppedWith('1', '2'))]);
  await results.save(stoppedWith('1', '2', '3'));
  expect(host.requests.flatMap(({ images }) => images)).toEqual(
    ['1', '2', '3'].map((name) => `https://cdn.test/${name}.png`),
  );
});
