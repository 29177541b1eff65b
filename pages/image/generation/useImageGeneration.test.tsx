// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { imageCalls } from '../../tasks/testing/imageCalls';
import { useImageGeneration } from './useImageGeneration';

const session = { access_token: 't', actor_user_id: 1 };
const api = imageCalls(capabilities);
let page: ReturnType<typeof useImageGeneration>;
function Page() {
  page = useImageGeneration({ businessMode: 'domestic', apiClient: api as never, session });
  return null;
}

const pass = (milliseconds: number) =>
  act(async () => void (await vi.advanceTimersByTimeAsync(milliseconds)));
const use = (step: () => unknown) => act(async () => void (await step()));

/** Returns the function that closes the page. */
async function signIn() {
  beginAccountScope(session);
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Page />));
  await pass(100);
  return () => act(async () => root.unmount());
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  openTestPage();
  fakeSaving({ selectDirectory: async () => '/out' });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('after a new sign-in, the prompt asks for its pictures, and the card continues what was never sent', async () => {
  api.quoteGenerationV2.mockRejectedValue(new ApiRequestError(503, {}));
  const close = await signIn();
  await use(() => page.chooseFolder());
  await use(() => page.changeForm({ ...page.form, model: 'image_gpt_2_5' }));
  await use(() => page.changePrompt('把 [参考图:商品图1] 放在窗边'));
  await use(() => page.generate([]));
  await pass(3_000);
  await close();

  const closeAgain = await signIn();
  expect(page.form.prompt).toBe('把 [参考图:商品图1] 放在窗边');
  expect(page.missing).toMatchObject({ field: 'prompt' });
  expect(page.waiting).toBeUndefined();
  const [card] = loadGenerationTasks();
  await use(() => card && page.restore(card, []));
  expect(page.waiting).toMatchObject({ id: card?.id });
  await closeAgain();
});

test('an opened card leaves the folder of the next pictures alone; a request that was never sent has its own', async () => {
  api.quoteGenerationV2.mockRejectedValue(new ApiRequestError(503, {}));
  const selectDirectory = vi.fn(async () => '/first');
  fakeSaving({ selectDirectory });
  const close = await signIn();
  await use(() => page.chooseFolder());
  await use(() => page.changeForm({ ...page.form, model: 'image_gpt_2_5' }));
  await use(() => page.changePrompt('放在窗边'));
  await use(() => page.generate([]));
  await pass(3_000);
  selectDirectory.mockResolvedValue('/next');
  await use(() => page.chooseFolder());
  const card = loadGenerationTasks()[0] as GenerationTask;
  await use(() => page.restore({ ...card, id: 'finished', status: '已完成' }, ['https://a.test/1.png']));
  expect(page.folder).toBe('/next');
  await use(() => page.restore(card, []));
  expect(page.folder).toBe('/first');
  await use(() => page.changePrompt('另一张'));
  expect(page.folder).toBe('/next');

  // It is saved where the form says at the press.
  await use(() => page.changePrompt('放在窗边'));
  await use(() => page.chooseFolder());
  await use(() => page.continueWaiting?.());
  await pass(3_000);
  expect(loadGenerationTasks()).toMatchObject([{ id: card.id, outputDir: '/next' }]);
  await close();
});

test('after a new sign-in, a prompt that had pictures beside it asks for them until there are some', async () => {
  const picture = { id: 'a', label: '商品图1' } as ComposerImageRef;
  const close = await signIn();
  await use(() => page.imagesChanged([]));
  await use(() => page.changePrompt('放在窗边'));
  await use(() => page.imagesChanged([picture]));
  await close();
  for (const _ of ['once', 'twice']) {
    const closeAgain = await signIn();
    await use(() => page.imagesChanged([]));
    expect(page.answer.text).toBe('参考图需要重新添加');
    await closeAgain();
  }
  const closeLast = await signIn();
  await use(() => page.imagesChanged([picture]));
  expect(page.answer.text).toBe('');
  await use(() => page.imagesChanged([]));
  expect(page.answer.text).toBe('');
  await use(() => page.imagesChanged([picture]));
  await closeLast();

  const closeNext = await signIn();
  await use(() => page.changePrompt('放在窗边，暖光'));
  expect(page.answer.text).toBe('参考图需要重新添加');
  // They belonged to the prompt that is typed over here.
  await use(() => page.changePrompt('圣'));
  await use(() => page.changePrompt('圣诞海报'));
  expect(page.answer.text).toBe('');
  await use(() => page.changePrompt('放在窗边，暖光'));
  expect(page.answer.text).toBe('参考图需要重新添加');
  await use(() => page.changePrompt(''));
  await use(() => page.imagesChanged([picture]));
  await closeNext();

  const closeWithoutPrompt = await signIn();
  await use(() => page.changePrompt('放在桌上'));
  expect(page.answer.text).toBe('参考图需要重新添加');
  await closeWithoutPrompt();
});
