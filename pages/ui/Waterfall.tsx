import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { columnsFor } from './columnsFor';
import styles from './Waterfall.module.css';

/** The columns stay as they are first asked for. */
interface WaterfallProps {
  /** No column is narrower, unless there is only one. */
  columnWidth: number;
  /** On large screens the cards grow instead of becoming more. */
  maxColumns: number;
  children: ReactNode;
}

/**
 * Cards of different heights, each under the shortest column: none begins above an earlier one, so that the order of
 * the page, which the keyboard follows, is that of the eye. A card that grows moves only those below it.
 */
export function Waterfall({ columnWidth, maxColumns, children }: WaterfallProps) {
  const frame = useRef<HTMLDivElement>(null);
  const watch = useRef<{ observer: ResizeObserver; cards: readonly Element[] }>(null);

  // After every drawing, since each may bring other cards; most bring none, and cost nothing here.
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

/** Cards stay in the columns that they have, unless there is room for more or fewer of them. */
function placeCards(
  frame: HTMLElement,
  columnWidth: number,
  maxColumns: number,
  last: Arrangement,
): Arrangement {
  const { clientWidth: width } = frame;
  // A kept page that is not shown has no size.
  if (width === 0) return last;
  const { columns, card, gap } = columnsFor(width, columnWidth, maxColumns);
  frame.style.setProperty('--card', `${card}px`);
  const cards = [...frame.children].filter((child) => child instanceof HTMLElement);
  const heights = cards.map(({ offsetHeight }) => offsetHeight);
  const ends = Array.from({ length: columns }, () => 0);
  const kept = last.columns === columns ? last.columnOf : [];
  const columnOf = cards.map(({ style }, index) => {
    const column = kept[index] ?? ends.indexOf(Math.min(...ends));
    const top = ends[column] ?? 0;
    style.left = `${column * (card + gap)}px`;
    style.top = `${top}px`;
    ends[column] = top + (heights[index] ?? 0) + gap;
    return column;
  });
  frame.style.height = `${Math.max(0, ...ends) - gap}px`;
  return { columns, columnOf };
}
