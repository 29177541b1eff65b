import { type ReactNode, useEffect, useLayoutEffect, useMemo, useReducer, useRef, useState } from 'react';
import { ColumnLayout } from './ColumnLayout';
import { columnsFor } from './columnsFor';
import { frameRatio } from './frameRatio';
import styles from './PictureWall.module.css';

/** Scrolled so far, the cards in sight are chosen anew. */
const STEP = 200;
/** Cards this near are there already, so that their pictures come before the user does. */
const NEAR = 600;
/** Of a picture that nobody has seen yet. */
const UNKNOWN_RATIO = 1;

interface PictureWallProps<Item> {
  label: string;
  items: readonly Item[];
  keyOf: (item: Item) => string;
  /** Width to height of a card that has no picture. */
  ratioOf: (item: Item) => number | undefined;
  /** What stands below each picture. */
  captionHeight: number;
  columnWidth: number;
  maxColumns: number;
  /** Names what is shown; with another name it begins at the top again. */
  view: string;
  /** Called when the last card comes near the viewport, for lists that load in pages. */
  onNearEnd?: () => void;
  /** The card of an item, with the ratio that its picture has to take. */
  children: (item: Item, ratio: number) => ReactNode;
}

/**
 * Any number of pictures, each in its own shape, in columns filled row by row. It fills its place and scrolls by
 * itself; only the cards near the eye exist.
 */
export function PictureWall<Item>(props: PictureWallProps<Item>) {
  const { label, items, keyOf, ratioOf, captionHeight, view, children } = props;
  const frame = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState({ width: 0, height: 0 });
  const [scrolled, setScrolled] = useState(0);
  const [focused, setFocused] = useState(-1);
  const [learned] = useState(() => new Map<string, number>());
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const { columns, card, gap } = columnsFor(size.width, props.columnWidth, props.maxColumns);

  // biome-ignore lint/correctness/useExhaustiveDependencies: how an item is read doesn't change
  const layout = useMemo(() => {
    const ratio = (item: Item) => ratioOf(item) ?? learned.get(keyOf(item)) ?? UNKNOWN_RATIO;
    const heights = items.map((item) => card / ratio(item) + captionHeight);
    return new ColumnLayout(heights, columns, gap);
  }, [items, columns, card, gap]);

  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      // A kept page that is not shown has no size.
      if (entry?.contentRect.width) setSize(entry.contentRect);
    });
    if (frame.current) observer.observe(frame.current);
    return () => observer.disconnect();
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the name alone decides
  useLayoutEffect(() => {
    frame.current?.scrollTo(0, 0);
    setScrolled(0);
  }, [view]);

  // A window that changes its width keeps the place.
  const before = useRef({ items, layout });
  useLayoutEffect(() => {
    const { current: last } = before;
    before.current = { items, layout };
    if (!frame.current || last.items !== items || last.layout === layout) return;
    const { scrollTop } = frame.current;
    const [first] = scrollTop > 0 ? last.layout.within(scrollTop, scrollTop + STEP) : [];
    if (first !== undefined) frame.current.scrollTop = layout.top(first);
  }, [items, layout]);

  const learn = (item: Item, index: number, { naturalWidth, naturalHeight }: HTMLImageElement) => {
    const ratio = frameRatio(naturalWidth / naturalHeight);
    if (!ratio || ratioOf(item) || learned.get(keyOf(item)) === ratio) return;
    learned.set(keyOf(item), ratio);
    // What the user has passed keeps its height for now, or everything below it would jump.
    if (layout.bottom(index) < (frame.current?.scrollTop ?? 0)) return;
    layout.resize(index, card / ratio + captionHeight);
    redraw();
  };

  const near = size.width > 0 ? layout.within(scrolled - NEAR, scrolled + size.height + STEP + NEAR) : [];
  const isNearEnd = near.includes(items.length - 1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: new items may still end near the viewport
  useEffect(() => {
    if (isNearEnd) props.onNearEnd?.();
  }, [isNearEnd, items]);
  // The keyboard doesn't lose its place when the user looks elsewhere.
  const shown = items[focused] && !near.includes(focused) ? [...near, focused].sort((a, b) => a - b) : near;
  return (
    <div
      ref={frame}
      className={styles.frame}
      onScroll={({ currentTarget }) => setScrolled(Math.floor(currentTarget.scrollTop / STEP) * STEP)}
    >
      <ul aria-label={label} style={{ height: layout.height }}>
        {shown.map((index) => {
          const item = items[index] as Item;
          const top = layout.top(index);
          return (
            <li
              key={keyOf(item)}
              aria-setsize={items.length}
              aria-posinset={index + 1}
              style={{ top, left: (index % columns) * (card + gap), width: card }}
              onFocus={() => setFocused(index)}
              onLoadCapture={({ target }) => target instanceof HTMLImageElement && learn(item, index, target)}
            >
              {children(item, card / (layout.bottom(index) - top - captionHeight))}
            </li>
          );
        })}
      </ul>
    </div>
  );
}
