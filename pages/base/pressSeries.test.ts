// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { notePress, watchPointer } from './pressSeries';

const paid = vi.fn();
const told = vi.fn();
watchPointer(window);

beforeEach(() => {
  vi.useFakeTimers();
  paid.mockClear();
  told.mockClear();
  document.body.innerHTML = '<p>标题</p><button id="a"><i></i></button><button id="b"></button>';
  for (const button of document.querySelectorAll('button')) {
    // As React does, before the button's own listener.
    button.addEventListener('click', (event) => notePress(event as never), true);
    button.addEventListener('click', (event) => !event.cancelBubble && paid(button.id));
    button.addEventListener('tip', told);
  }
});
afterEach(() => vi.useRealTimers());

const send = (type: string, selector: string, x: number, detail = 0) =>
  document
    .querySelector(selector)
    ?.dispatchEvent(
      new MouseEvent(type, { bubbles: true, cancelable: true, clientX: x, clientY: 50, detail }),
    );
const press = (selector: string, x: number) => {
  send('pointerdown', selector, x);
  send('pointerup', selector, x);
  send('click', selector, x, 1);
};

it.each<[string, string[], () => void]>([
  ['what has come under the pointer', [], () => press('#b', 105)],
  [
    'what has come under it, pressed again and again',
    [],
    () => {
      press('#b', 100);
      vi.advanceTimersByTime(1_500);
      press('#b', 100);
    },
  ],
  [
    'it after three seconds',
    ['b'],
    () => {
      vi.advanceTimersByTime(3_000);
      press('#b', 100);
    },
  ],
  [
    'it after the pointer has moved and come back',
    ['b'],
    () => {
      send('pointermove', '#b', 110);
      press('#b', 100);
    },
  ],
  [
    'it after it was scrolled there',
    ['b'],
    () => {
      send('wheel', 'p', 100);
      press('#b', 100);
    },
  ],
  [
    'what a zoom has put under it',
    [],
    () => {
      window.addEventListener('wheel', (event) => event.preventDefault(), { capture: true, once: true });
      send('wheel', 'p', 100);
      press('#b', 100);
    },
  ],
  ['it by keyboard', ['b'], () => send('click', '#b', 0)],
  [
    'the same button twice',
    ['a', 'a'],
    () => {
      send('pointermove', '#a', 300);
      press('#a i', 300);
      press('#a', 300);
    },
  ],
  [
    'what lies where something was dropped',
    [],
    () => {
      send('pointermove', 'p', 300);
      send('pointerup', 'p', 300);
      press('#b', 300);
    },
  ],
])('after a press of something else, a press of %s pays for %j', (_, expected, act) => {
  send('pointermove', 'p', 900);
  press('p', 100);
  act();
  expect(paid.mock.calls.flat()).toEqual(expected);
  expect(told.mock.calls.length > 0).toBe(expected.length === 0);
});
