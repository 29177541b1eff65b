// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CardState } from '../../tasks/cards/cardState';
import { WhitePhotos } from './WhitePhotos';

const file = (name: string, type = 'image/jpeg') => new File(['x'], name, { type, lastModified: 1 });
const on = { onChoose: vi.fn(), onRemove: vi.fn() };
let root: Root;
let place: HTMLElement;
beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('createImageBitmap', vi.fn().mockRejectedValue(new Error('nothing is drawn here')));
  vi.resetAllMocks();
  place = document.body.appendChild(document.createElement('div'));
  root = createRoot(place);
});
afterEach(() => act(() => root.unmount()));

const show = (photos: { source: File; state?: CardState }[]) =>
  act(async () => root.render(<WhitePhotos photos={photos} {...on} />));

async function drop(files: File[]): Promise<void> {
  const event = new Event('drop', { bubbles: true, cancelable: true });
  Object.assign(event, { dataTransfer: { files, types: ['Files'] } });
  await act(async () => place.querySelector('section > div button')?.dispatchEvent(event));
}

test('of what is dropped the pictures are taken, and the rest is not passed over in silence', async () => {
  await show([]);
  const [cup, notes] = [file('杯.jpg'), file('说明.pdf', 'application/pdf')];
  await drop([cup, notes]);
  expect(on.onChoose).toHaveBeenCalledWith([cup]);
  expect(place.textContent).toContain('已跳过 1 个文件');
  await drop([cup]);
  expect(place.textContent).not.toContain('已跳过');
});

test('a file of another type that the dialog offers is not taken either', async () => {
  await show([]);
  const input = place.querySelector('input') as HTMLInputElement;
  const cup = file('杯.jpg');
  for (const files of [[file('报价.pdf', 'application/pdf')], [cup, file('旧图.heic', '')]]) {
    Object.defineProperty(input, 'files', { value: files, configurable: true });
    await act(async () => input.dispatchEvent(new Event('change', { bubbles: true })));
  }
  expect(on.onChoose.mock.calls).toEqual([[[cup]]]);
});

test('a paste without focus chooses a photo, and replaces none', async () => {
  HTMLElement.prototype.checkVisibility ??= () => true;
  const cup = file('杯.jpg');
  for (const photos of [[], [{ source: cup }]]) {
    await show(photos);
    const event = new Event('paste', { bubbles: true, cancelable: true });
    await act(async () =>
      document.body.dispatchEvent(Object.assign(event, { clipboardData: { files: [cup] } })),
    );
  }
  expect(on.onChoose.mock.calls).toEqual([[[cup]]]);
});

test('one photo can be removed, and the keyboard goes on at the next', async () => {
  const photos = ['杯.jpg', '灯.jpg'].map((name) => ({ source: file(name) }));
  await show(photos);
  await act(async () => place.querySelector<HTMLElement>('[aria-label="删除商品图 1：杯.jpg"]')?.click());
  expect(on.onRemove).toHaveBeenCalledWith(photos[0]?.source);
  expect(document.activeElement?.getAttribute('aria-label')).toContain('灯.jpg');
  // The second click of a double click hits the photo that has moved up.
  await act(async () =>
    document.activeElement?.dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true })),
  );
  expect(on.onRemove).toHaveBeenCalledTimes(1);
});

test('the header shows the overall progress', async () => {
  const state = (step: CardState['step']): CardState => ({ step, word: '', tone: 'neutral', message: '' });
  const states = [state('done'), state('failed'), state('running'), undefined];
  await show(states.map((state, at) => ({ source: file(`${at}.jpg`), state })));
  expect(place.querySelector('h2')?.textContent).toContain('已完成 1/4 张，失败 1 张');
});
