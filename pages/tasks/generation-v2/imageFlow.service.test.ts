import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { practicePages } from '../../../tests/practicePages';
import { memoryStorage } from '../../api/testing/openTestPage';
import { makeClientRequestId } from '../../base/requestIds';
import type { PageStorage } from '../../base/surroundings';
import { loadGenerationTasks } from '../records/generationTaskStore';
import { isAt } from '../records/requestStage';
import { aPendingRequest, POSTER } from '../testing/aPendingRequest';
import { GenerationV2Workflow } from './GenerationV2Workflow';

const practice = practicePages();

function openPage(storage: PageStorage, killedAt?: number) {
  const { api, host } = practice.openPage(storage, killedAt);
  const draftRevisionRef = { current: 0 };
  const workflow = new GenerationV2Workflow({
    apiClient: api,
    businessMode: 'domestic',
    pendingWorkflow: POSTER,
    page: () => ({ draftRevisionRef }),
  });
  workflow.start();
  const press = () =>
    workflow.beginQuote(
      async ([pictureKey = '']) => [
        aPendingRequest({ id: makeClientRequestId('poster'), details: { pictureKey } }),
      ],
      { asked: ['cup'] },
    );
  return { workflow, press, host };
}

/** Clicks until there is a picture, as a user would. A picture whose file is missing is made and paid for. */
async function pressUntilSaved({ press, host }: ReturnType<typeof openPage>): Promise<void> {
  while (host.files.length === 0) {
    if (!loadGenerationTasks().some((task) => isAt(task, 'saving', 'unsaved'))) await press();
    await wait(20);
  }
}

const settled = ({ workflow }: ReturnType<typeof openPage>) =>
  vi.waitFor(() => {
    const open = loadGenerationTasks().filter((task) => !isAt(task, 'saved'));
    expect(open.filter((task) => !isAt(task, 'missing'))).toEqual([]);
    expect(workflow.getState()).toMatchObject({ pending: open.map(({ id }) => ({ id })), busy: false });
  }, 10_000);

test('one press makes one picture, saved once, and leaves nothing open', async () => {
  const page = openPage(memoryStorage());
  await pressUntilSaved(page);
  await settled(page);
  expect(page.host.files).toEqual(['/out/1.png']);
  expect(page.workflow.getState()).toMatchObject({ message: { text: '已自动保存 1 张图片' } });
  expect(loadGenerationTasks()).toMatchObject([
    { status: '已完成', chargedPoints: '1', resultImages: ['orvx-local:///out/1.png'] },
  ]);
  expect(await practice.submissions()).toEqual({ cost: 1, requests: 1, isEachSentOnce: true });
});

test.each<[string, unknown, object, number]>([
  ['replyLost', undefined, {}, 1],
  ['brokenJson', undefined, {}, 1],
  ['priceChanged', undefined, {}, 1.2],
  ['httpStatus', 502, { match: { path: '/client/generation-v2/quote' } }, 1],
  ['httpStatus', 422, { match: { path: '/client/generation-v2/quote' } }, 1],
  ['httpStatus', 503, { match: { path: '/client/generation-v2/capabilities' } }, 1],
  ['deadResult', undefined, { times: 3 }, 1],
])('%s %s: the user presses until there is a picture, and pays for one', async (name, value, more, price) => {
  await practice.order(name, value, more);
  const page = openPage(memoryStorage());
  await pressUntilSaved(page);
  await settled(page);
  expect(await practice.submissions()).toMatchObject({ cost: price, requests: 1 });
});

test('killed at any moment, the client finds its request again and makes no second one', async () => {
  for (let moment = 1; ; moment += 1) {
    await practice.reset();
    const storage = memoryStorage();
    const killed = openPage(storage, moment);
    void pressUntilSaved(killed);
    const isOver = await vi.waitFor(() => {
      const isDone = killed.host.isAlive() && killed.host.files.length > 0;
      expect(isDone || !killed.host.isAlive()).toBe(true);
      return isDone;
    }, 10_000);
    if (isOver) return expect(moment).toBeGreaterThan(12);

    const page = openPage(storage);
    await pressUntilSaved(page);
    await settled(page);
    const { cost, isEachSentOnce } = await practice.submissions();
    expect({ moment, cost, isEachSentOnce }).toEqual({ moment, cost: 1, isEachSentOnce: true });
  }
}, 60_000);
