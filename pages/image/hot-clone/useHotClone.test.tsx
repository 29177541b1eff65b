// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { rememberPress } from '../../forms/batch/lastPress';
import { pickedReferenceImage } from '../../forms/composer/ComposerImageRef';
import { upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { aTask } from '../../tasks/testing/aTask';
import { imageCalls } from '../../tasks/testing/imageCalls';
import { cloneKey, firstCloneForm } from './cloneOrder';
import { useHotClone } from './useHotClone';

type Picked = ReturnType<typeof pickedReferenceImage>;
const session = { access_token: 't', actor_user_id: 1 };
const apiClient = imageCalls(capabilities) as never;
let page: ReturnType<typeof useHotClone> | undefined;
function Form() {
  page = useHotClone({ title: '', businessMode: 'domestic', apiClient, session });
  return null;
}
afterEach(() => vi.unstubAllGlobals());

test('after a restart, the settings come back also when the own product is put in its place last', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  openTestPage();
  beginAccountScope(session);
  const [first, second, own] = ['1.png', '2.png', 'own.png'].map((name) =>
    pickedReferenceImage(new File([name], name, { type: 'image/png' }), 'reference'),
  ) as [Picked, Picked, Picked];
  const ordered = { ...firstCloneForm, ratio: '3:4' };
  const keys = [first, second].map(({ file }) => cloneKey(ordered, own.file, file as File));
  rememberPress(['hot_clone', 'domestic'], ordered, keys);
  upsertGenerationTask(
    aTask({ page: 'hot_clone', status: '已完成', details: { pictureKey: keys[0] ?? '' } }),
  );

  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Form />));
  await act(async () => page?.changeImages([first, second, own]));
  expect(page?.form.ratio).toBe('1:1');
  await act(async () => page?.changeImages([first, own, second]));
  expect([page?.form.ratio, page?.next.asked]).toEqual(['3:4', keys.slice(1)]);
  await act(async () => root.unmount());
});
