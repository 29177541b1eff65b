// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { ShownContext } from './shown';
import { useSelector } from './useSelector';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const store = createStore(() => ({ numbers: [1, 2] }));
const renders: string[] = [];
function Even() {
  renders.push(useSelector(store, ({ numbers }) => numbers.filter((n) => n % 2 === 0)).join());
  return null;
}

test('skips equal selections, is silent while hidden and catches up when shown', () => {
  const root = createRoot(document.createElement('div'));
  // One element for all renders: React skips it when only its parent renders, so `renders` grows
  // only through the context or the store.
  const page = <Even />;
  const show = (shown: boolean) => act(() => root.render(<ShownContext value={shown}>{page}</ShownContext>));
  const set = (...numbers: number[]) => act(() => store.setState({ numbers }));

  show(true);
  set(2, 3);
  set(2, 4);
  // The filter returns a new array each time, but [2] after the change to 2, 3 equals the last
  // selection and causes no render.
  expect(renders).toEqual(['2', '2,4']);

  show(false);
  // Hiding changes the context, which renders the component once; that render is not under test.
  renders.length = 0;
  set(6);
  set(8);
  expect(renders).toEqual([]);
  show(true);
  // The state is read afresh when shown: 8 appears at once, and 6 never does.
  expect(renders).toEqual(['8']);
});
