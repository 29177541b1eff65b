import { useRef, useSyncExternalStore } from 'react';
import { shallow } from 'zustand/vanilla/shallow';
import { isPlainObject } from '../../contracts/values/records';
import { useShown } from './shown';

/** A `zustand` store, or anything with the same two functions. They are called without `this`. */
export interface ReadableStore<State> {
  /** Returns the same value until the state changes. */
  getState: () => State;
  subscribe: (listener: () => void) => () => void;
}

const neverNotify = () => () => {};
const wholeState = <State>(state: State) => state;

/** Class instances compare by identity: `shallow` would find any two files or errors equal. */
const isShallowEqual = (a: unknown, b: unknown): boolean =>
  Array.isArray(a) || isPlainObject(a) ? shallow(a, b) : Object.is(a, b);

/**
 * Subscribes a component to part of a store. A selection equal to the last one (shallowly, by default) causes no
 * render. Neither does any change while the page is hidden; it catches up when shown. Work that must go on in a hidden
 * page therefore belongs in the store, not in an effect on the selection.
 */
export function useSelector<State, Selection = State>(
  store: ReadableStore<State>,
  select = wholeState as (state: State) => Selection,
  isEqual: (a: Selection, b: Selection) => boolean = isShallowEqual,
): Selection {
  const last = useRef<{ state: State; select: typeof select; selection: Selection }>(null);
  return useSyncExternalStore(useShown() ? store.subscribe : neverNotify, () => {
    const state = store.getState();
    const before = last.current;
    if (before && before.state === state && before.select === select) return before.selection;
    const next = select(state);
    const selection = before && isEqual(before.selection, next) ? before.selection : next;
    last.current = { state, select, selection };
    return selection;
  });
}
