import { afterEach, expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { rememberOutputDir } from '../../api/outputFolders';
import { memoryStorage } from '../../api/testing/openTestPage';
import { enterSurroundings, surroundings } from '../../base/surroundings';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { emptyAgentView } from '../conversation/AgentWorkspaceState';
import { newTurn } from '../conversation/reduceTurnEvent';
import { TurnResults } from './TurnResults';

afterEach(() => enterSurroundings());

/** The results of the conversation "chat", whose turn "t" is noted. */
function openResults() {
  const { now, after, randomUuid } = surroundings;
  const storages = { storage: memoryStorage(), windowStorage: memoryStorage() };
  enterSurroundings({ now, after, randomUuid, events: new EventTarget(), ...storages });
  const host = fakeSaving();
  const store = createStore(() => emptyAgentView);
  const results = new TurnResults(store, 'actor-7', 'domestic');
  return { host, store, results };
}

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

test('pictures that a stopped turn delivers one after the other become one file each', async () => {
  const { host, results } = openResults();
  results.expect('chat', 't');
  await Promise.all([results.save(stoppedWith('1')), results.save(stoppedWith('1', '2'))]);
  await results.save(stoppedWith('1', '2', '3'));
  expect(host.requests.flatMap(({ images }) => images)).toEqual(
    ['1', '2', '3'].map((name) => `https://cdn.test/${name}.png`),
  );
});

test('pictures that their folder did not take are saved into the one that the user chooses then', async () => {
  const { host, store, results } = openResults();
  rememberOutputDir('multi_image', 'domestic', '/media/stick');
  host.refuse('/media/stick');
  results.expect('chat', 't');
  await results.save(stoppedWith('1'));
  expect(store.getState().saves.c?.text).toContain('重新选择目录（“图片生成”页面的输出目录）');
  rememberOutputDir('multi_image', 'domestic', '/home/out');
  // The tries of the client, which go on by themselves.
  for (let attempt = 0; attempt < 2; attempt++) await results.save(stoppedWith('1'));
  expect(host.saved).toEqual([expect.stringContaining('/home/out/')]);
});
