import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { practicePages } from '../../../tests/practicePages';
import { memoryStorage } from '../../api/testing/openTestPage';
import { type PageStorage, surroundings } from '../../base/surroundings';
import { cardState } from '../../tasks/cards/cardState';
import { pageTasks, writeGenerationTasks } from '../../tasks/records/generationTaskStore';
import { LegacyImageRecovery } from '../../tasks/recovery/LegacyImageRecovery';
import { replayTask } from '../../tasks/replay/replayTask';
import { ImageGeneration } from './ImageGeneration';
import { firstForm, type ImageForm } from './imageForm';

const practice = practicePages();
const OLDER = 'image_nanoBanana2';
const NEWEST = 'image_gpt_2_5';

/** The image page, with the recovery that runs beside it. */
function openPage(storage: PageStorage, model: ImageForm['model'], killedAt?: number) {
  const { api, host, account } = practice.openPage(storage, killedAt);
  const recovery = new LegacyImageRecovery(api, account);
  const generation = new ImageGeneration(api, 'domestic');
  recovery.start();
  generation.start();
  return {
    api,
    account,
    generation,
    host,
    press: (changes: Partial<ImageForm> = {}) =>
      generation.generate({
        form: { ...firstForm, model, prompt: '杯子', count: 2, ...changes },
        images: [],
        outputDir: '/out',
        operator: '',
        estimatedPoints: '',
      }),
    close() {
      generation.stop();
      recovery.stop();
    },
  };
}

const cards = () => pageTasks('multi_image', 'domestic');
const pictures = () => cards().map(({ resultImages }) => resultImages?.length ?? 0);

/** Presses whenever the page shows neither pictures nor work on them, as an impatient user would. */
async function pressUntilSaved({ press, host }: ReturnType<typeof openPage>): Promise<void> {
  while (host.isAlive() && !cards().some(({ status }) => status === '已完成')) {
    const isWorking = cards().some((task) => ['running', 'saving', 'unsaved'].includes(cardState(task).step));
    if (!isWorking) void press();
    await wait(5);
  }
}

test.each<[ImageForm['model'], string, unknown, object, number, number[]]>([
  [OLDER, 'finishAfter', 3, {}, 1.6, [1, 1]],
  [OLDER, 'replyLost', undefined, {}, 1.6, [1, 1]],
  [OLDER, 'deadResult', undefined, {}, 1.6, [1, 1]],
  [OLDER, 'gatewayReply', 403, {}, 1.6, [1, 1]],
  ['image_nanoBanana2_1', 'finishAfter', 1, {}, 1.8, [1, 1]],
  ['image_vessa2_5', 'finishAfter', 1, {}, 2, [2]],
  ['image_gpt', 'finishAfter', 1, {}, 1.6, [2]],
  [NEWEST, 'finishAfter', 3, {}, 2, [2]],
  [NEWEST, 'replyLost', undefined, {}, 2, [2]],
  [NEWEST, 'requestLost', undefined, {}, 2, [2]],
  [NEWEST, 'priceChanged', undefined, {}, 2.4, [2]],
  [NEWEST, 'deadResult', undefined, {}, 2, [2]],
  [NEWEST, 'httpStatus', 502, { match: { path: '/client/generation-v2/quote' } }, 2, [2]],
])('%s, %s %s: two pictures, saved and paid once', async (model, name, value, more, price, perCard) => {
  await practice.order(name, value, more);
  const page = openPage(memoryStorage(), model);
  await pressUntilSaved(page);
  await expect.poll(() => pictures().filter(Boolean)).toEqual(perCard);
  expect(page.host.files).toHaveLength(2);
  expect(await practice.submissions()).toMatchObject({
    cost: price,
    isEachSentOnce: name !== 'priceChanged',
  });
  page.close();
});

test('a double click orders once, and a form that changes before its request is sent orders nothing', async () => {
  const page = openPage(memoryStorage(), NEWEST);
  const order = page.press();
  page.generation.formChanged();
  await order;
  expect(page.generation.getState().message).toMatchObject({
    text: '生成参数已变化，尚未提交；请重新点击生成',
    reason: 'outdated',
  });
  expect(page.generation.getState().selected).toBeUndefined();
  expect(await practice.submissions()).toMatchObject({ requests: 0 });

  void page.press();
  await wait(8);
  void page.press();
  await expect.poll(() => page.host.files).toHaveLength(2);
  expect(await practice.submissions()).toMatchObject({ requests: 1 });
  page.close();
});

test('a card that is opened while an order is prepared stays selected', async () => {
  const page = openPage(memoryStorage(), OLDER);
  await pressUntilSaved(page);
  await expect.poll(pictures).toEqual([1, 1]);
  const selected = () => page.generation.getState().selected?.id;
  const other = cards().find(({ id }) => id !== selected());
  const order = page.press({ model: NEWEST });
  if (other) page.generation.restore(other, []);
  await order;
  expect(cards()).toHaveLength(3);
  expect(selected()).toBe(other?.id);
  page.close();
});

test('a click that orders nothing says why until it would order something', async () => {
  await practice.order('replyLost');
  const page = openPage(memoryStorage(), OLDER);
  await page.press();
  void page.press();
  const message = () => page.generation.getState().message;
  expect(message()).toMatchObject({ text: '正在确认原请求是否送达', tone: 'warning' });
  await expect.poll(() => message().text).toBe('');
  await expect.poll(() => page.host.files).toHaveLength(2);
  expect(await practice.submissions()).toMatchObject({ requests: 1 });
  page.close();
});

test('an order that is cancelled while it is prepared says so, and costs nothing', async () => {
  const page = openPage(memoryStorage(), NEWEST);
  const order = page.press();
  await page.generation.cancelUnsent();
  await order;
  expect(page.generation.getState().message.text).toBe('已取消未提交的生成请求');
  expect(await practice.submissions()).toMatchObject({ requests: 0 });
  page.close();
});

test('a request that a restart kept from leaving waits, and the same form continues it', async () => {
  await practice.order('priceChanged');
  const storage = memoryStorage();
  const first = openPage(storage, NEWEST);
  await first.press();
  first.close();

  const page = openPage(storage, NEWEST);
  const [waiting] = cards();
  expect(cards().map((task) => cardState(task).step)).toEqual(['waiting']);
  await page.press();
  await expect.poll(() => cards()).toMatchObject([{ id: waiting?.id, status: '已完成' }]);
  expect(await practice.submissions()).toMatchObject({ cost: 2.4 });
  page.close();
});

test('clicks that go on after a waiting request was continued order nothing else from the form', async () => {
  await practice.order('priceChanged');
  const page = openPage(memoryStorage(), NEWEST);
  await page.press();
  const [waiting] = cards();
  // On a busy computer, the next click would come too late to belong to this one.
  vi.spyOn(surroundings, 'now').mockReturnValue(surroundings.now());
  await page.generation.continueRequest(waiting?.id ?? '', '');
  // The form need not hold the reference pictures of a request from before a restart.
  await page.press({ count: 1 });
  expect(cards()).toHaveLength(1);
  page.close();
});

test('a failed quote says why, and the next click continues the same request', async () => {
  await practice.order('httpStatus', 502, { match: { path: '/client/generation-v2/quote' } });
  const page = openPage(memoryStorage(), NEWEST);
  await page.press();
  const [failed] = cards();
  expect(failed && cardState(failed).step).toBe('waiting');
  expect(page.generation.getState().message.tone).toBe('error');
  await page.press();
  await expect.poll(() => cards()).toMatchObject([{ id: failed?.id, status: '已完成' }]);
  page.close();
});

test.each<[ImageForm['model'], Partial<ImageForm>, number]>([
  ['image_gpt', { resolution: '4K' }, 1],
  ['image_nanoBanana2_1', { format: 'PNG' }, 1],
  ['image_nanoBanana2', { resolution: '4K' }, 2],
])('%s, reply lost, then %j: the ledger has %i', async (model, changes, requests) => {
  await practice.order('requestLost');
  const page = openPage(memoryStorage(), model);
  await page.press();
  await page.press(changes);
  expect(await practice.submissions()).toMatchObject({ requests });
  page.close();
});

const fullStorage = (): PageStorage => ({
  ...memoryStorage(),
  setItem() {
    throw new Error('QuotaExceededError');
  },
});
const damagedJournal = (): PageStorage => {
  const { getItem, ...storage } = memoryStorage();
  return { ...storage, getItem: (key) => (key.startsWith('orvx.image.pending') ? '[{"id"' : getItem(key)) };
};

test.each<[string, PageStorage, ImageForm['model']]>([
  ['storage is full', fullStorage(), OLDER],
  ['storage is full', fullStorage(), NEWEST],
  ['the journal is damaged', damagedJournal(), NEWEST],
])('a press while %s says so, and leaves no card that runs for ever', async (_, storage, model) => {
  const page = openPage(storage, model);
  await page.press();
  expect(page.generation.getState().message).toMatchObject({ tone: 'error', text: /./ });
  expect(cards()).toEqual([]);
  expect(await practice.submissions()).toMatchObject({ requests: 0 });
  page.close();
});

test('a request that may have been sent is not made again, also without its card', async () => {
  await practice.order('requestLost');
  const page = openPage(memoryStorage(), NEWEST);
  await page.press();
  writeGenerationTasks([]);
  await page.press();
  expect(await practice.submissions()).toMatchObject({ requests: 1 });
  page.close();
});

test('a picture that a failed card makes again is not ordered by the form too, while its reply is missing', async () => {
  await practice.order('taskFailed');
  const page = openPage(memoryStorage(), 'image_gpt');
  await page.press();
  await expect.poll(() => cards()).toMatchObject([{ status: '生成失败' }]);
  await practice.order('requestLost');
  const [failed] = cards();
  if (failed) await replayTask(failed, page.api, page.account).catch(() => {});
  await page.press();
  expect(await practice.submissions()).toMatchObject({ requests: 2 });
  page.close();
});

test('killed at any moment, Vessa 3.5 is not paid twice, and nothing paid is lost', async () => {
  for (let moment = 1; ; moment += 1) {
    await practice.reset();
    const storage = memoryStorage();
    const killed = openPage(storage, NEWEST, moment);
    await pressUntilSaved(killed);
    killed.close();
    if (killed.host.isAlive()) return expect(moment).toBeGreaterThan(8);

    const page = openPage(storage, NEWEST);
    await pressUntilSaved(page);
    const { cost, isEachSentOnce } = await practice.submissions();
    expect({ moment, cost, isEachSentOnce }).toEqual({ moment, cost: 2, isEachSentOnce: true });
    page.close();
  }
}, 60_000);
