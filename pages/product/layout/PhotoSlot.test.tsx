// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { PhotoSlot } from './PhotoSlot';

test('a double click removes one of several photos, and opens no dialog in its place', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const place = document.createElement('div');
  document.body.append(place);
  const root = createRoot(place);
  let files = ['一', '二', '三'].map((name) => new File([name], `${name}.png`, { type: 'image/png' }));
  const show = () =>
    act(async () =>
      root.render(
        [0, 1].map((index) => (
          <PhotoSlot
            key={index}
            label="添加"
            file={files[index]}
            onFiles={() => {}}
            remove={{
              label: `删除 ${index}`,
              onClick: () => {
                files = files.toSpliced(index, 1);
              },
            }}
          />
        )),
      ),
    );
  const choose = vi.spyOn(HTMLInputElement.prototype, 'click');
  const click = async (label: string, detail: number) => {
    place
      .querySelector(`[aria-label="${label}"]`)
      ?.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }));
    await show();
  };
  await show();
  await click('删除 0', 1);
  await click('删除 0', 2);
  await click('添加', 2);
  expect(files.map(({ name }) => name)).toEqual(['二.png', '三.png']);
  expect(choose).not.toHaveBeenCalled();
  await act(async () => root.unmount());
  vi.unstubAllGlobals();
});
