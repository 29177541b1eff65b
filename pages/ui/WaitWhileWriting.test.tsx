// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WaitWhileWriting } from './WaitWhileWriting';

let root: Root;
const text = document.createElement('textarea');
const button = document.createElement('button');
const show = (isUrgent = false) =>
  act(async () => root.render(<WaitWhileWriting isUrgent={isUrgent}>完成</WaitWhileWriting>));
const pass = (milliseconds: number) =>
  act(async () => void (await vi.advanceTimersByTimeAsync(milliseconds)));
const type = (isComposing = false) =>
  text.dispatchEvent(new InputEvent('input', { bubbles: true, isComposing }));
const isShown = () => document.body.textContent === '完成';

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const place = document.createElement('div');
  document.body.replaceChildren(text, button, place);
  root = createRoot(place);
});
afterEach(async () => {
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a notice opens at once while nobody writes, or when it is urgent', async () => {
  button.focus();
  await show();
  expect(isShown()).toBe(true);
  await act(async () => root.render(null));
  text.focus();
  await show();
  expect(isShown()).toBe(false);
  await show(true);
  expect(isShown()).toBe(true);
});

test('it waits for a pause in the writing, and for the words of an input method', async () => {
  text.focus();
  await show();
  for (let letter = 0; letter < 5; letter += 1) {
    await pass(2_000);
    type();
  }
  type(true);
  await pass(60_000);
  expect(isShown()).toBe(false);
  text.dispatchEvent(new Event('compositionend', { bubbles: true }));
  await pass(2_000);
  expect(isShown()).toBe(false);
  await pass(2_000);
  expect(isShown()).toBe(true);
});

test('it opens soon after the field is left', async () => {
  text.focus();
  await show();
  type();
  button.focus();
  await pass(100);
  expect(isShown()).toBe(false);
  await pass(1_000);
  expect(isShown()).toBe(true);
});
