// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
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

  // They belonged to the prompt that is given up here.
  const closeNext = await signIn();
  expect(page.answer.text).toBe('参考图需要重新添加');
  await use(() => page.changePrompt(''));
  await use(() => page.changePrompt('圣诞海报'));
  expect(page.answer.text).toBe('');
  await closeNext();
});
