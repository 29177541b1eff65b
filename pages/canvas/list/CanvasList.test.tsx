// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { ShownContext } from '../../base/shown';
import { CanvasList } from './CanvasList';
import { createCanvasList } from './createCanvasList';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('a copy that could not be listed is there when the page is shown again', async () => {
  const items = [{ id: 'a', title: '' }];
  const listCanvases = vi.fn(async () => ({ items: [...items] }));
  const duplicateCanvas = async () => items.push({ id: 'b', title: '' });
  const list = createCanvasList({ listCanvases, duplicateCanvas } as unknown as ApiClient);
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(() => root.unmount()));
  const show = (shown: boolean) =>
    act(async () =>
      root.render(
        <ShownContext value={shown}>
          <CanvasList list={list} />
        </ShownContext>,
      ),
    );
  await show(true);
  listCanvases.mockRejectedValueOnce(new Error());
  await act(() => list.duplicate('a'));
  expect(list.getState()).toMatchObject({ items: [{ id: 'a' }], loadFailed: true });
  await show(false);
  await show(true);
  expect(list.getState()).toMatchObject({ items: [{ id: 'a' }, { id: 'b' }], loadFailed: false });
});
