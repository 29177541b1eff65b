import { type RefObject, useLayoutEffect, useRef } from 'react';
import { type GenerationTask, isUnfinished } from '../records/GenerationTask';

interface Cards {
  tasks: readonly GenerationTask[];
  /** The task that the page works with. */
  selectedId: string | undefined;
}

/**
 * Keeps the scroll position on the same cards when others are added or removed above them. Only a request that the
 * user has just made is scrolled into view.
 */
export function useSteadyScroll(scroller: RefObject<HTMLElement | null>, { tasks, selectedId }: Cards): void {
  const known = useRef(new Set<string>());
  const held = useRef<{ card: HTMLElement; top: number }>(null);
  const [newest] = tasks;
  const ids = tasks.map(({ id }) => id).join();

  // biome-ignore lint/correctness/useExhaustiveDependencies: the ids stand for the cards
  useLayoutEffect(() => {
    const { current: place } = scroller;
    const { current: anchor } = held;
    const isOrder = newest !== undefined && newest.id === selectedId && isUnfinished(newest);
    if (place && isOrder && !known.current.has(newest.id)) place.scrollTop = 0;
    else if (place && anchor?.card.isConnected) place.scrollTop += anchor.card.offsetTop - anchor.top;
    known.current = new Set(tasks.map(({ id }) => id));
    // The cards are still at their old positions here; new ones aren't laid out yet.
    return () => {
      const top = place?.scrollTop ?? 0;
      const cards = [...(place?.querySelectorAll('article') ?? [])];
      const card =
        top > 0 && cards.find((each) => each.style.top && each.offsetTop + each.offsetHeight > top);
      held.current = card ? { card, top: card.offsetTop } : null;
    };
  }, [ids]);
}
