// @vitest-environment happy-dom
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { focusHeading } from './focusHeading';
import { keepFocus } from './keepFocus';
import { openKeyboardWays } from './keyboardWays';

const ends: (() => void)[] = [];
beforeAll(() => {
  HTMLElement.prototype.checkVisibility = function checkVisibility() {
    return this.isConnected && !this.closest('[hidden]');
  };
  ends.push(openKeyboardWays(), keepFocus());
});
afterAll(() => {
  for (const end of ends) end();
});

const press = (key: string, options: KeyboardEventInit = {}) =>
  document.activeElement?.dispatchEvent(
    new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options }),
  );
const focused = () => document.activeElement?.textContent;
const focus = (text: string) =>
  [...document.querySelectorAll<HTMLElement>('button, h1')]
    .find((element) => element.textContent === text)
    ?.focus();

beforeEach(() => {
  document.body.innerHTML = `
    <nav data-area="navigation" data-one-stop><button>home</button><button aria-current="page">white</button></nav>
    <main>
      <div hidden><section data-area="form"><button>hidden</button></section><div role="dialog"></div></div>
      <div>
        <div data-area="results"><h1 tabindex="-1">title</h1>
          <article data-one-stop><button>look</button><button>save</button></article><button>more</button></div>
        <section data-area="form"><button>photo</button><button>order</button></section>
      </div>
    </main>`;
});

test('F6 goes round the navigation, the form and the results, and comes back to the same control', () => {
  focus('title');
  press('F6');
  expect(focused()).toBe('photo');
  focus('order');
  press('F6');
  expect(focused()).toBe('look');
  press('F6');
  expect(focused()).toBe('white');
  press('F6');
  expect(focused()).toBe('order');
  press('F6', { shiftKey: true });
  expect(focused()).toBe('white');
});

test('F6 finds a choice that stands first in the form and had no focus yet', () => {
  document.querySelector('main > :not([hidden]) [data-area=form]')?.insertAdjacentHTML(
    'afterbegin',
    `<div role="radiogroup" tabindex="0"><button tabindex="-1">main</button>
      <button tabindex="-1" aria-checked="true">detail</button></div>`,
  );
  focus('title');
  press('F6');
  expect(focused()).toBe('detail');
});

test('the arrow keys move inside a card, and the Tab key passes over the rest of it', async () => {
  focus('look');
  press('ArrowRight');
  expect(focused()).toBe('save');
  press('ArrowRight');
  expect(focused()).toBe('save');
  press('ArrowLeft');
  press('Tab');
  const stops = () =>
    [...document.querySelectorAll('article button')].map((button) => button.getAttribute('tabindex'));
  expect(stops()).toEqual([null, '-1']);
  await vi.waitFor(() => expect(stops()).toEqual([null, null]));
});

test.each([
  ['photo', 'order'],
  ['order', 'photo'],
  ['more', 'look'],
])('when %s is removed, the focus goes to %s', async (removed, next) => {
  focus(removed);
  press('Enter');
  document.activeElement?.remove();
  await vi.waitFor(() => expect(focused()).toBe(next));
});

test('a held Enter presses one button only', () => {
  focus('photo');
  expect([press('Enter'), press('Enter', { repeat: true })]).toEqual([true, false]);
});

test('the wheel over a number field scrolls, and does not change the number', () => {
  document.body.insertAdjacentHTML('beforeend', '<input type="number" value="5">');
  const field = document.querySelector('input');
  field?.focus();
  field?.dispatchEvent(new Event('wheel', { bubbles: true }));
  // The browser changes only the number of a field that has the focus.
  expect(document.activeElement).not.toBe(field);
});

test('the heading of a page that loads late leaves the focus to a user who has gone on', async () => {
  const open = () => {
    const page = document.createElement('div');
    document.body.append(page);
    focusHeading(page);
    return () => {
      page.innerHTML = '<h1>late</h1>';
    };
  };
  const first = open();
  focus('photo');
  first();
  await vi.waitFor(() => expect(focused()).toBe('late'));
  const second = open();
  press('F6');
  focus('order');
  second();
  await new Promise((done) => setTimeout(done));
  expect(focused()).toBe('order');
});
