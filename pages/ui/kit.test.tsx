// @vitest-environment happy-dom
import { act, type ReactElement } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { acceptedImageFiles } from './acceptedImageFiles';
import { Button } from './Button';
import { DropArea } from './DropArea';
import { FeedbackButton } from './FeedbackButton';
import { MediaPlayer } from './MediaPlayer';
import { Picture } from './Picture';
import { visiblePageNumbers } from './visiblePageNumbers';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let unmount = () => {};
afterEach(() => {
  unmount();
  vi.useRealTimers();
});

function show(element: ReactElement) {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(element));
  unmount = () => act(() => root.unmount());
  const find = () => document.querySelector('button') as HTMLButtonElement;
  return { button: find, show: (next: ReactElement) => act(() => root.render(next)) };
}

it('a button that is off does nothing, sends no form, and keeps the focus of who pressed it', () => {
  const press = vi.fn();
  const submit = vi.fn((event: { preventDefault(): void }) => event.preventDefault());
  const form = (busy: boolean, disabled: string) => (
    <form onSubmit={submit}>
      <Button type="submit" busy={busy} disabled={disabled} onClick={press}>
        生成
      </Button>
    </form>
  );
  const page = show(form(false, ''));
  act(() => page.button().focus());
  const pressed = page.button();
  act(() => pressed.click());
  expect([press.mock.calls.length, submit.mock.calls.length]).toEqual([1, 1]);
  for (const [busy, reason] of [
    [true, ''],
    [false, '请先上传商品图'],
  ] as const) {
    page.show(form(busy, reason));
    act(() => page.button().click());
  }
  expect([press.mock.calls.length, submit.mock.calls.length]).toEqual([1, 1]);
  expect(document.activeElement).toBe(pressed);
});

it('a feedback button shows each outcome for its full time', async () => {
  vi.useFakeTimers();
  const answers = ['已保存', undefined, new Error('登录状态已失效')];
  const action = async () => {
    const answer = answers.shift();
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const { button } = show(<FeedbackButton action={action}>保存</FeedbackButton>);
  const pressAfter = async (ms: number) => {
    await act(() => vi.advanceTimersByTimeAsync(ms));
    await act(async () => button().click());
    return button().textContent;
  };
  expect(await pressAfter(0)).toBe('已保存');
  expect(await pressAfter(1000)).toBe('已处理');
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(button().textContent).toBe('已处理');
  expect(await pressAfter(1000)).toContain('登录状态已失效');
  await act(() => vi.advanceTimersByTimeAsync(1400));
  expect(button().textContent).toBe('保存');
});

it('offers both ends and the neighbourhood of a page', () => {
  expect(visiblePageNumbers(1, 5)).toEqual([1, 2, 3, 4, 5]);
  expect(visiblePageNumbers(1, 11)).toEqual([1, 2, 3, 'gap-after', 11]);
  expect(visiblePageNumbers(4, 11)).toEqual([1, 2, 3, 4, 5, 'gap-after', 11]);
  expect(visiblePageNumbers(6, 11)).toEqual([1, 'gap-before', 5, 6, 7, 'gap-after', 11]);
  expect(visiblePageNumbers(11, 11)).toEqual([1, 'gap-before', 9, 10, 11]);
});

it('takes pictures by their type or by their name', () => {
  const files = [
    new File([''], 'a', { type: 'image/PNG' }),
    new File([''], 'b.WEBP', { type: '' }),
    new File([''], 'c.gif', { type: 'image/gif' }),
    new File([''], 'd.png.exe', { type: '' }),
  ];
  expect(acceptedImageFiles(files).map(({ name }) => name)).toEqual(['a', 'b.WEBP']);
});

it.each([
  [undefined, 1],
  [false, 0],
])('with takesPastes %s, an area that has the focus takes %i pasted photo', (takesPastes, count) => {
  const onFiles = vi.fn();
  const page = show(
    <DropArea label="商品图" takesPastes={takesPastes} onFiles={onFiles}>
      上传
    </DropArea>,
  );
  const files = [new File([''], 'a.png')];
  const paste = Object.assign(new Event('paste', { bubbles: true }), {
    clipboardData: { files, getData: () => '' },
  });
  act(() => void page.button().dispatchEvent(paste));
  expect(onFiles).toHaveBeenCalledTimes(count);
});

it.each([
  ['whose drive was removed is shown again when the user comes back to the window', 'focus'],
  ['that could not be loaded is shown once the network is back', 'online'],
])('a picture %s', (_, event) => {
  show(<Picture src="orvx-local://preview/a" alt="" />);
  const count = () => document.querySelectorAll('img').length;
  act(() => void document.querySelector('img')?.dispatchEvent(new Event('error')));
  expect(count()).toBe(0);
  act(() => void dispatchEvent(new Event(event)));
  expect(count()).toBe(1);
});

it.each([
  [10_000, 1],
  [10_001, 0],
])('a picture of 10,000 by %i pixels stays: %i', (naturalHeight, left) => {
  show(<Picture src="https://cdn.example.com/a.png" alt="" />);
  const image = document.querySelector('img') as HTMLImageElement;
  Object.defineProperties(image, {
    naturalWidth: { value: 10_000 },
    naturalHeight: { value: naturalHeight },
  });
  act(() => void image.dispatchEvent(new Event('load')));
  expect(document.querySelectorAll('img')).toHaveLength(left);
});

it('a picture gets its files when it is in the page, since the browser would keep one that never comes there', () => {
  const isPlaced: boolean[] = [];
  const { setAttribute } = Element.prototype;
  const set = vi.spyOn(Element.prototype, 'setAttribute').mockImplementation(function (
    this: Element,
    ...pair
  ) {
    if (pair[0] === 'srcset') isPlaced.push(this.isConnected);
    setAttribute.apply(this, pair);
  });
  show(<Picture src="/a.jpg" srcSet="/a.jpg, /b.jpg 2x" alt="" />);
  set.mockRestore();
  expect(isPlaced).toEqual([true]);
  expect(document.querySelector('img')?.srcset).toBe('/a.jpg, /b.jpg 2x');
});

it('pressing play loads a video again that could not be reached before', () => {
  const page = show(<MediaPlayer kind="video" src="https://files.test/paid.mp4" label="口播" />);
  const video = document.querySelector('video') as HTMLVideoElement;
  const steps: string[] = [];
  vi.spyOn(video, 'load').mockImplementation(() => void steps.push('load'));
  vi.spyOn(video, 'play').mockImplementation(async () => void steps.push('play'));
  act(() => page.button().click());
  vi.spyOn(video, 'error', 'get').mockReturnValue({ code: 4 } as MediaError);
  act(() => page.button().click());
  expect(steps).toEqual(['play', 'load', 'play']);
});
