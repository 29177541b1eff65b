import { type ReactNode, useState } from 'react';
import { ListEnd } from './ListEnd';

/** Fills the default window. */
const FIRST = 16;
const STEP = 40;

/**
 * The first items of a long list, and more whenever its end comes near: hundreds of rows at once take longer to render
 * than everything else on a page. Put `end` after the list.
 */
export function useGrowingList<Item>(items: readonly Item[]): { shown: readonly Item[]; end: ReactNode } {
  const [count, setCount] = useState(FIRST);
  return {
    shown: items.slice(0, count),
    end: items.length > count && <ListEnd key={count} onReach={() => setCount(count + STEP)} />,
  };
}
