import { afterEach, expect, test, vi } from 'vitest';
import { practicePages } from '../../../tests/practicePages';
import { rememberOutputDir } from '../../api/outputFolders';
import { memoryStorage } from '../../api/testing/openTestPage';
import { defaultAgentSettings } from '../conversation/AgentConversation';
import { activeConversation } from '../conversation/AgentWorkspaceState';
import type { AgentPreviewAdapter } from './agentChat';
import { LocalConversations } from './LocalConversations';

const practice = practicePages();
const opened: LocalConversations[] = [];
afterEach(() => {
  for (const state of opened.splice(0)) state.close();
});

async function open({
  storage = memoryStorage(),
  preview = undefined as AgentPreviewAdapter | undefined,
} = {}) {
  const { host, api, account } = practice.openPage(storage);
  rememberOutputDir('multi_image', 'domestic', '/results');
  const state = new LocalConversations({ api, session: account, businessMode: 'domestic', preview });
  opened.push(state);
  state.start();
  state.setShown(true);
  await expect.poll(() => state.getState().availableModels).toHaveLength(5);
  const current = () => activeConversation(state.getState());
  return { host, api, state, current, runState: () => current()?.runs[0]?.state };
}

test.each([
  { model: 'image_nanoBanana2', cost: 2.4, scenario: '' },
  { model: 'image_gpt_2_5', cost: 3, scenario: 'replyLost' },
])('$model $scenario: three pictures are paid once and saved', async (row) => {
  const { host, state, current, runState } = await open();
  if (row.scenario) await practice.order(row.scenario);
  state.patch({ settings: { ...defaultAgentSettings, model: row.model } });
  expect(await state.send('保温杯 3 张')).toBe(true);
  await expect.poll(runState).toBe('completed');
  expect(host.files).toHaveLength(3);
  expect(current()?.assets.map(({ name }) => name)).toEqual(['结果 1', '结果 2', '结果 3']);
  const { cost, ...requests } = await practice.submissions();
  expect([cost, requests]).toEqual([expect.closeTo(row.cost), { requests: 1, isEachSentOnce: true }]);
});

test('an early picture fails no other task, and a failed save repeats only itself', async () => {
  const { host, api, state, runState } = await open();
  await practice.order('finishAfter', 1);
  const { queryTask } = api;
  vi.spyOn(api, 'queryTask').mockImplementationOnce(async (taskId) => {
    const [first] = JSON.stringify(await queryTask(taskId)).match(/https:[^"]+/g) ?? [];
    return { task_id: taskId, status: 'running', result_urls: [first] };
  });
  await practice.order('deadResult', undefined, { skip: 1 });
  await state.send('保温杯 3 张');
  await expect.poll(runState).toBe('completed');
  expect(host.files).toHaveLength(3);
});

test('a refused request ends its run', async () => {
  const { state, runState } = await open();
  await practice.order('pointsRefused');
  await state.send('保温杯');
  await expect.poll(runState).toBe('failed');
  expect((await practice.submissions()).cost).toBe(0);
});

test('the preview keeps its conversation, checks actions and starts no run', async () => {
  const action = { ...defaultAgentSettings, kind: 'generate_image', prompt: '杯子', asset_ids: [], count: 1 };
  const turn = vi.fn(async () => ({ message: '好的', action }));
  const options = { storage: memoryStorage(), preview: { turn, upload: async () => 'https://a.test/1.png' } };
  const { state } = await open(options);
  await state.addFile(new File(['x'], '杯.png', { type: 'image/png' }), state.getState().activeId);
  expect(await state.send('第一句')).toBe(true);
  turn.mockResolvedValueOnce({ message: '不记录', action: { ...action, count: 11 } });
  expect(await state.send('第二句')).toBe(false);
  expect(state.getState().error.text).toBe('本次生成要求不完整，请补充说明后再试');

  const { current } = await open(options);
  expect(current()).toMatchObject({
    title: '第一句',
    runs: [],
    messages: [
      { content: expect.stringMatching(/^第一句\n引用素材：杯.png（/) },
      { content: '好的' },
      { role: 'user' },
    ],
  });
});

test('an unreadable list is never overwritten', async () => {
  const key = 'orvx-agent-v1:account:actor-1001';
  const storage = memoryStorage(new Map([[key, '[{"id":"1"}]']]));
  const { state } = await open({ storage });
  expect(await state.create()).toBe(false);
  expect(storage.getItem(key)).toBe('[{"id":"1"}]');
});
