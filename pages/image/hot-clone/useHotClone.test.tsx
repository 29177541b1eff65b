// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { pressesWith, rememberPress } from '../../forms/batch/lastPress';
import { pickedReferenceImage, relabelReferenceImages } from '../../forms/composer/ComposerImageRef';
import { mergePendingImageRequests } from '../../tasks/generation-v2/imageJournal';
import { upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { aPendingRequest } from '../../tasks/testing/aPendingRequest';
import { aTask } from '../../tasks/testing/aTask';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { imageCalls } from '../../tasks/testing/imageCalls';
import { cloneKey, cloneRequest, firstCloneForm } from './cloneOrder';
import { assignCloneRoles } from './cloneRoles';
import { HotClonePage } from './HotClonePage';
import { useHotClone } from './useHotClone';

type Picked = ReturnType<typeof pickedReferenceImage>;
const session = { access_token: 't', actor_user_id: 1 };
const calls = imageCalls(capabilities);
const apiClient = calls as never;
let page: ReturnType<typeof useHotClone> | undefined;
function Form() {
  page = useHotClone({ title: '', businessMode: 'domestic', apiClient, session });
  return null;
}
beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  openTestPage();
  beginAccountScope(session);
});
afterEach(() => vi.unstubAllGlobals());

test('after a restart, the empty form sends what was left unsent', async () => {
  fakeSaving({});
  const workflow = { page: 'hot_clone', workspace: 'poster' } as const;
  const [id, form] = ['clone-1', { ...firstCloneForm, model: 'image_gpt_2_5' } as const];
  const url = 'https://files.test/1.png';
  const regenerateRequest = cloneRequest(form, id, { urls: [url, url], place: 1, count: 1 });
  const unsent = aPendingRequest({ id, page: 'hot_clone', regenerateRequest });
  mergePendingImageRequests('domestic', [unsent], undefined, workflow);
  const box = document.body.appendChild(document.createElement('div'));
  const root = createRoot(box);
  const options = { title: '', businessMode: 'domestic', apiClient, session } as const;
  await act(async () => root.render(<HotClonePage {...options} />));
  const button = [...box.querySelectorAll('button')].find(({ textContent }) =>
    textContent?.startsWith('继续生成'),
  );
  await act(async () => button?.click());
  await act(() => vi.waitFor(() => expect(calls.submitGenerationV2).toHaveBeenCalledOnce()));
  await act(async () => root.unmount());
});

test('after a restart, the settings come back also when the own product is put in its place last', async () => {
  const [first, second, own] = ['1.png', '2.png', 'own.png'].map((name) =>
    pickedReferenceImage(new File([name], name, { type: 'image/png', lastModified: 1 }), 'reference'),
  ) as [Picked, Picked, Picked];
  const ordered = { ...firstCloneForm, ratio: '3:4' };
  const keys = [first, second].map(({ file }) => cloneKey(ordered, own.file, file as File));
  rememberPress(['hot_clone', 'domestic'], ordered, () => keys);
  upsertGenerationTask(
    aTask({ page: 'hot_clone', status: '已完成', details: { pictureKey: keys[0] ?? '' } }),
  );
  beginAccountScope(session);

  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Form />));
  await act(async () => page?.changeImages([first, second, own]));
  expect(page?.form.ratio).toBe('1:1');
  await act(async () => page?.changeImages([first, own, second]));
  expect([page?.form.ratio, page?.next.asked]).toEqual(['3:4', keys.slice(1)]);

  // Another copy of the first picture alone doesn't give up the second.
  await act(async () => page?.change({ ratio: '9:16', mode: 'single' }));
  await act(async () => page?.generate());
  expect(pressesWith(['hot_clone', 'domestic'], () => keys.slice(1))[0]?.settings).toEqual(ordered);
  await act(async () => root.unmount());
});

test('after a new sign-in, what was typed is there', async () => {
  const open = async () => {
    beginAccountScope(session);
    const root = createRoot(document.createElement('div'));
    await act(async () => root.render(<Form />));
    return root;
  };
  const root = await open();
  await act(async () => page?.changeWish('换成雪山'));
  await act(async () => root.unmount());
  const next = await open();
  expect(page?.form.wish).toBe('换成雪山');
  await act(async () => next.unmount());
});

test('an unfinished single copy changes no form that copies another picture first', async () => {
  const [first, own, second] = ['1.png', 'own.png', '2.png'].map((name) =>
    pickedReferenceImage(new File([name], name, { type: 'image/png', lastModified: 1 }), 'reference'),
  ) as [Picked, Picked, Picked];
  const single = { ...firstCloneForm, ratio: '3:4', mode: 'single' } as const;
  rememberPress(['hot_clone', 'domestic'], single, () => [cloneKey(single, own.file, second.file as File)]);
  beginAccountScope(session);

  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Form />));
  await act(async () => page?.changeImages([first, own, second]));
  expect([page?.form, page?.count]).toEqual([firstCloneForm, 2]);
  await act(async () => page?.changeImages([second, own, first]));
  expect([page?.form, page?.count]).toEqual([single, 1]);
  await act(async () => root.unmount());
});

test('the form says which references a copy does not use', async () => {
  const images = assignCloneRoles(
    ['1.png', 'own.png', '2.png'].map((name) => pickedReferenceImage(new File([name], name), 'reference')),
  );
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Form />));
  await act(async () => page?.changeImages(relabelReferenceImages(images)));
  const hints = [page?.hint];
  await act(async () => page?.changeWish('沿用[参考图:参考图2]的光线'));
  hints.push(page?.hint);
  await act(async () => page?.change({ mode: 'single' }));
  hints.push(page?.hint);
  expect(hints).toEqual([
    '',
    expect.stringContaining('自己的参考图'),
    expect.stringContaining('只使用参考图1'),
  ]);
  await act(async () => root.unmount());
});
