/*
 * Checks `isBrowserKey` against lists of key presses written as text, where a whole list belongs
 * either to the browser or to the page. `press` turns each entry into the event fields that the
 * function reads.
 */
import { expect, test } from 'vitest';
import { isBrowserKey } from './isBrowserKey';

const codes: Record<string, number> = {
  Backspace: 8,
  Enter: 13,
  Left: 37,
  Delete: 46,
  '+': 187,
  '-': 189,
  ',': 188,
};

/** A key press as "ctrl+shift+A". */
function press(text: string) {
  const parts = text.split('+');
  // Splitting "ctrl++" gives 'ctrl', '' and '', so the plus key is recognised by the ending of the
  // text.
  const key = text.endsWith('+') ? '+' : (parts.at(-1) ?? '');
  const has = (name: string) => parts.slice(0, -1).includes(name);
  const modifiers = { ctrlKey: has('ctrl'), metaKey: has('cmd'), shiftKey: has('shift'), altKey: has('alt') };
  // Capital letters and digits have key codes equal to their character codes, such as 65 for A.
  return { key, keyCode: codes[key] ?? key.charCodeAt(0), ...modifiers };
}

test.each([
  [
    'the browser',
    false,
    'F1 F12 ctrl+H ctrl+J ctrl+, ctrl+shift+A ctrl+shift+C ctrl+shift+Delete ctrl+alt+I',
  ],
  ['the browser', false, 'shift+Escape alt+F alt+Left BrowserHome'],
  ['the browser', true, 'cmd+Y cmd+, cmd+shift+Backspace cmd+alt+I'],
  [
    'the page',
    false,
    'A F4 alt+F4 ctrl+A ctrl+C ctrl+V ctrl+shift+V ctrl+X ctrl+Z ctrl+Y ctrl+W ctrl+Delete',
  ],
  [
    'the page',
    false,
    'ctrl++ ctrl+shift++ ctrl+- ctrl+0 ctrl+Left shift+Delete shift+F10 ctrl+Enter alt+1 Escape',
  ],
  ['the page', true, 'alt+L ctrl+A ctrl+E cmd+C cmd+Q cmd+0'],
])('%s may act on these (macOS: %s): %s', (owner, isMac, keys) => {
  // Wrongly decided keys drop out, so a failure shows which are missing.
  const found = keys
    .split(' ')
    .filter((key) => isBrowserKey(press(key), isMac) === (owner === 'the browser'));
  expect(found.join(' ')).toBe(keys);
});
