// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { watchTips } from './watchTips';

const shown = vi.fn((target: HTMLElement | null) => target?.dataset.tip ?? null);
const lastShown = () => shown.mock.results.at(-1)?.value;
let stop: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  shown.mockClear();
  document.body.innerHTML =
    '<button data-tip="刷新" id="a"><i></i></button><button data-tip="缺少素材" aria-disabled="true" id="b"></button><p></p>';
  stop = watchTips(shown);
});
afterEach(() => {
  stop();
  vi.useRealTimers();
});

const point = (selector: string, type = 'pointerover') =>
  document
    .querySelector(selector)
    ?.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType: 'mouse' }));

it('waits before the first tip, and not before the next', () => {
  point('#a i');
  vi.advanceTimersByTime(400);
  expect(shown).not.toHaveBeenCalled();
  vi.advanceTimersByTime(100);
  expect(lastShown()).toBe('刷新');
  point('#b');
  vi.advanceTimersByTime(0);
  expect(lastShown()).toBe('缺少素材');
  point('p');
  expect(lastShown()).toBeNull();
});

it('shows nothing if the text has gone while it waited', () => {
  point('#b');
  document.querySelector('#b')?.removeAttribute('data-tip');
  vi.advanceTimersByTime(500);
  expect(shown).not.toHaveBeenCalled();
});

it('says at once why a press did nothing, and gets out of the way of every other', () => {
  point('#b', 'pointerdown');
  // The field that was being filled in loses the focus to it.
  document.querySelector('p')?.dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
  expect(lastShown()).toBe('缺少素材');
  point('#a', 'pointerdown');
  expect(lastShown()).toBeNull();

  document
    .querySelector('#a')
    ?.dispatchEvent(new CustomEvent('tip', { bubbles: true, detail: '请稍后再点' }));
  // The key that has pressed it is still held.
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat: true }));
  expect(lastShown()).toBe('刷新');
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  expect(lastShown()).toBeNull();
});
