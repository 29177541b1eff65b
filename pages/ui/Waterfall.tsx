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
 * Cards of different heights, filled row by row: the first ones are on top, and the order of the page, which the
 * keyboard follows, is that of the eye. Each column closes up by itself.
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
    const arrange = () => placeCards(current, columnWidth, maxColumns);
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

function placeCards(frame: HTMLElement, columnWidth: number, maxColumns: number): void {
  const { clientWidth: width } = frame;
  // A kept page that is not shown has no size.
  if (width === 0) return;
  const { columns, card, gap } = columnsFor(width, columnWidth, maxColumns);
  frame.style.setProperty('--card', `${card}px`);
  const cards = [...frame.children].filter((child) => child instanceof HTMLElement);
  const heights = cards.map(({ offsetHeight }) => offsetHeight);
  const ends = Array.from({ length: columns }, () => 0);
  for (const [place, { style }] of cards.entries()) {
    const column = place % columns;
    const top = ends[column] ?? 0;
    style.left = `${column * (card + gap)}px`;
    style.top = `${top}px`;
    ends[column] = top + (heights[place] ?? 0) + gap;
  }
  frame.style.height = `${Math.max(0, ...ends) - gap}px`;
}
