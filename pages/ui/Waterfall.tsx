import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { columnsFor } from './columnsFor';
import styles from './Waterfall.module.css';

/** Pass constant column settings: a change does not rearrange the cards. */
interface WaterfallProps {
  /** The minimum width, unless there is only one column. */
  columnWidth: number;
  /** On larger screens the cards grow instead. */
  maxColumns: number;
  children: ReactNode;
}

/**
 * A masonry layout: each card goes to the shortest column, so no card starts more than a line above an earlier one
 * and the tab order matches the visual order. A card that grows moves only those below it.
 */
export function Waterfall({ columnWidth, maxColumns, children }: WaterfallProps) {
  const frame = useRef<HTMLDivElement>(null);
  const watch = useRef<{ observer: ResizeObserver; cards: readonly Element[] }>(null);

  // Runs after each render, since the cards may have changed; usually they haven't, and it returns at once.
  useLayoutEffect(() => {
    const { current } = frame;
    if (!current) return;
    const cards = [...current.children];
    const earlier = watch.current?.cards ?? [];
    if (watch.current && cards.length === earlier.length && cards.every((card, at) => card === earlier[at]))
      return;
    watch.current?.observer.disconnect();
    let arranged: Arrangement = { columns: 0, columnOf: [] };
    const arrange = () => {
      arranged = placeCards(current, columnWidth, maxColumns, arranged);
    };
    const observer = new ResizeObserver(arrange);
    for (const element of [current, ...cards]) observer.observe(element);
    watch.current = { observer, cards };
    arrange();
  });
  useEffect(
    () => () => {
      watch.current?.observer.disconnect();
      watch.current = null;
    },
    [],
  );

  return (
    <div ref={frame} className={styles.waterfall}>
      {children}
    </div>
  );
}

interface Arrangement {
  columns: number;
  columnOf: readonly number[];
}

/**
 * Columns that differ by less count as equally long. The status of a request in progress can take a line of its own;
 * its card then already has the column in which it will be finished.
 */
const LINE = 24;

/** Keeps the cards in their columns unless the number of columns changes. */
function placeCards(
  frame: HTMLElement,
  columnWidth: number,
  maxColumns: number,
  last: Arrangement,
): Arrangement {
  const { clientWidth: width } = frame;
  // A hidden page has no size.
  if (width === 0) return last;
  const { columns, card, gap } = columnsFor(width, columnWidth, maxColumns);
  frame.style.setProperty('--card', `${card}px`);
  const cards = [...frame.children].filter((child) => child instanceof HTMLElement);
  const heights = cards.map(({ offsetHeight }) => offsetHeight);
  const ends = Array.from({ length: columns }, () => 0);
  const kept = last.columns === columns ? last.columnOf : [];
  const columnOf = cards.map(({ style, dataset }, index) => {
    const column = kept[index] ?? ends.findIndex((end) => end <= Math.min(...ends) + LINE);
    const top = ends[column] ?? 0;
    const { left: earlierLeft, top: earlierTop } = style;
    style.left = `${column * (card + gap)}px`;
    style.top = `${top}px`;
    // A press that follows at once was aimed at what was there before.
    if (style.left !== earlierLeft || style.top !== earlierTop) dataset.movedAt = String(performance.now());
    ends[column] = top + (heights[index] ?? 0) + gap;
    return column;
  });
  frame.style.height = `${Math.max(0, ...ends) - gap}px`;
  return { columns, columnOf };
}
