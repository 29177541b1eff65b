// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  beginWait,
  isAfterPress,
  isMeantForGoneButton,
  notePress,
  watchKeys,
  watchPointer,
} from './pressSeries';

const paid = vi.fn();
const told = vi.fn();
watchPointer(window);
watchKeys(window);
/** How far the window has moved on the screen. */
let windowX = 0;

beforeEach(() => {
  vi.useFakeTimers();
  paid.mockClear();
  told.mockClear();
  windowX = 0;
  document.body.innerHTML = '<p>标题</p><button id="a"><i></i></button><button id="b"></button>';
  for (const button of document.querySelectorAll('button')) {
    // As React does, before the button's own listener.
    button.addEventListener('click', (event) => notePress(event as never), true);
    button.addEventListener('click', (event) => !event.cancelBubble && paid(button.id));
    button.addEventListener('tip', told);
  }
  send('pointermove', 'p', 900);
});
afterEach(() => vi.useRealTimers());

const find = (selector: string) => document.querySelector(selector) as HTMLElement;
const placeOf = (x: number) => ({ clientX: x, clientY: 50, screenX: windowX + x, screenY: 50 });
function send(type: string, selector: string, x: number, detail = 0, timeStamp = performance.now()): void {
  const event = new MouseEvent(type, { bubbles: true, cancelable: true, ...placeOf(x), detail });
  find(selector).dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }));
}
function press(selector: string, x = 100, timeStamp?: number): void {
  send('pointerdown', selector, x);
  send('pointerup', selector, x);
  send('click', selector, x, 1, timeStamp);
}
/** A finger's press begins with this. */
const touch = (selector: string, x: number) =>
  find(selector).dispatchEvent(
    new PointerEvent('pointerdown', { bubbles: true, ...placeOf(x), pointerType: 'touch' }),
  );
/** Where the button is from now on. */
function putAt(selector: string, x: number): void {
  find(selector).getBoundingClientRect = () => new DOMRect(x - 20, 30, 40, 40);
}

it.each([
  ['was there', 400, 'a double click', []],
  ['was there', 600, 'meant', ['b']],
  ['was hidden until now', 600, 'not meant', []],
  ['has come there', 600, 'not meant', []],
  ['has come there', 2_900, 'not meant', []],
  ['has come there', 3_100, 'meant', ['b']],
])(
  'where something else was pressed, a paid button %s: a press %i ms later is %s',
  (was, ms, _, expected) => {
    putAt('#b', was === 'has come there' ? 900 : 100);
    find('#b').style.opacity = was === 'was hidden until now' ? '0' : '1';
    press('p');
    find('#b').style.opacity = '1';
    // A frame shows what came of it.
    vi.advanceTimersByTime(20 + ms);
    press('#b');
    expect(paid.mock.calls.flat()).toEqual(expected);
    expect(told).toHaveBeenCalledTimes(1 - expected.length);
  },
);

it.each<[string, string[], () => void]>([
  ['a mouse, 0.3 s later', [], () => press('#b')],
  ['a mouse, as soon as the page shows it', [], () => press('#b', 100, performance.now() - 350)],
  [
    'a mouse that is released 0.2 s later',
    [],
    () => {
      send('pointerdown', '#b', 100);
      vi.advanceTimersByTime(200);
      send('pointerup', '#b', 100);
      send('click', '#b', 100, 1);
    },
  ],
  [
    'the second click of a double click',
    [],
    () => {
      press('#b');
      told.mockClear();
      vi.advanceTimersByTime(200);
      press('#b');
    },
  ],
  ['a key or a screen reader', ['b'], () => send('click', '#b', 0)],
  [
    'a mouse, 0.5 s later',
    ['b'],
    () => {
      vi.advanceTimersByTime(200);
      press('#b');
    },
  ],
])('a card moves: a press on its paid button with %s pays for %j', (_, expected, act) => {
  const card = document.body.appendChild(document.createElement('article'));
  card.append(find('#b'));
  card.dataset.movedAt = String(performance.now());
  vi.advanceTimersByTime(300);
  act();
  expect(paid.mock.calls.flat()).toEqual(expected);
  expect(told).toHaveBeenCalledTimes(1 - expected.length);
});

it.each<[string, string[], () => void]>([
  [
    'a button that was there, while the page is still busy with the first',
    [],
    () => {
      putAt('#b', 300);
      press('p', 300);
      press('#b', 300, performance.now() + 1_000);
    },
  ],
  [
    'a button that was there, as the second tap of a finger',
    [],
    () => {
      putAt('#b', 300);
      touch('p', 300);
      send('pointerup', 'p', 300);
      press('#b', 312);
    },
  ],
  [
    'a button that only a pointer above it would show, with a finger, twice',
    [],
    () => {
      for (const opacity of ['0', '1']) {
        find('#b').style.opacity = opacity;
        touch('#b', 300);
        send('pointerup', '#b', 300);
        send('click', '#b', 300, 1);
        vi.advanceTimersByTime(200);
      }
    },
  ],
  [
    'what has come under the pointer, pressed again and again',
    ['b'],
    () => {
      for (let click = 0; click < 4; click += 1) {
        press('#b');
        vi.advanceTimersByTime(1_100);
      }
    },
  ],
  [
    'it after the pointer has moved and come back',
    ['b'],
    () => {
      send('pointermove', '#b', 110);
      press('#b');
    },
  ],
  [
    'it after it was scrolled there',
    ['b'],
    () => {
      send('wheel', 'p', 100);
      press('#b');
    },
  ],
  [
    'what a zoom has put under it',
    [],
    () => {
      window.addEventListener('wheel', (event) => event.preventDefault(), { capture: true, once: true });
      send('wheel', 'p', 100);
      press('#b');
    },
  ],
  [
    'what a window that fills the screen has put under it, although it was at that place in the window',
    [],
    () => {
      putAt('#b', 500);
      vi.advanceTimersByTime(1_000);
      windowX = -400;
      send('pointermove', '#b', 500);
      press('#b', 500);
    },
  ],
  ['it by keyboard', ['b'], () => pressKey('#b')],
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
  press('p');
  act();
  expect(paid.mock.calls.flat()).toEqual(expected);
});

function sendKey(key: string, more: KeyboardEventInit = {}): void {
  const target = document.activeElement ?? document.body;
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ...more }));
}
function pressKey(selector: string, key = 'Enter'): void {
  find(selector).focus();
  sendKey(key);
  send('click', selector, 0);
}

it.each([
  ['presses the same place once more, as a double click does', true, () => press('p')],
  ['presses another place', false, () => press('p', 300)],
  ['changes the input method', true, () => sendKey('Shift', { shiftKey: true })],
  ['writes', false, () => sendKey('a')],
  ['scrolls', true, () => send('wheel', 'p', 100)],
  [
    'zooms a board',
    false,
    () => {
      window.addEventListener('wheel', (event) => event.preventDefault(), { capture: true, once: true });
      send('wheel', 'p', 100);
    },
  ],
])('whether a user who %s only waits for what was pressed: %s', (_, expected, act) => {
  press('p');
  const isWaiting = beginWait();
  act();
  expect(isWaiting()).toBe(expected);
});

it.each<[string, string[], () => void]>([
  ['at once', [], () => pressKey('#b')],
  [
    'with the space bar, 2.9 s later',
    [],
    () => {
      vi.advanceTimersByTime(2_900);
      pressKey('#b', ' ');
    },
  ],
  [
    'after another key while nothing had the focus',
    [],
    () => {
      find('#b').blur();
      sendKey('Enter');
      pressKey('#b');
    },
  ],
  [
    '3.1 s later',
    ['b'],
    () => {
      vi.advanceTimersByTime(3_100);
      pressKey('#b');
    },
  ],
  [
    'after the Tab key has led away and back',
    ['b'],
    () => {
      sendKey('Tab');
      find('#a').focus();
      pressKey('#b');
    },
  ],
  [
    'after a click elsewhere',
    ['b'],
    () => {
      send('pointerdown', 'p', 700);
      pressKey('#b');
    },
  ],
  ['by a screen reader', ['b'], () => send('click', '#b', 0)],
])(
  'a key press on a button moves the focus to a paid one: pressed %s, it pays for %j',
  (_, expected, act) => {
    find('#a').focus();
    sendKey('Enter');
    find('#b').focus();
    act();
    expect(paid.mock.calls.flat()).toEqual(expected);
    expect(told).toHaveBeenCalledTimes(1 - expected.length);
  },
);

it.each([
  ['was decided on before that', true, () => {}],
  ['follows a press of something else, and was not', false, () => press('p', 500)],
])('clicks go on while an order ends: the last one %s', (_, expected, between) => {
  press('#a');
  vi.advanceTimersByTime(1_500);
  const ended = Date.now();
  press('#a');
  vi.advanceTimersByTime(2_500);
  between();
  press('#a');
  expect(isAfterPress(ended)).toBe(expected);
});

it('a press was decided on before an order ended, also when something else is pressed while it waits for the price', () => {
  const ended = Date.now();
  vi.advanceTimersByTime(1_000);
  press('#a');
  vi.advanceTimersByTime(1_500);
  press('p', 500);
  expect(isAfterPress(ended)).toBe(true);
});

it.each([
  ['a button', '#a', [300], true],
  ['a button, and clicks go on', '#a', [300, 300, 300], true],
  ['a button, some time ago', '#a', [600], false],
  ['a list', 'select', [300], true],
  ['the cover of a menu', '#cover', [300], false],
  ['a button of its own', '#title', [300], false],
])(
  'a press on the board after %s has gone from there (%s, %j) is ignored: %s',
  (_, selector, pauses, expected) => {
    document.body.insertAdjacentHTML('beforeend', '<div id="cover"></div><select></select>');
    const board = find('p');
    board.innerHTML = '<button id="title"></button>';
    press(selector);
    find(selector).remove();
    for (const pause of pauses) {
      vi.advanceTimersByTime(20 + pause);
      press('p');
    }
    expect(isMeantForGoneButton(board)).toBe(expected);
  },
);
