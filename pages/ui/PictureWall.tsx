import {
  type KeyboardEvent,
  type ReactNode,
  type UIEvent,
  useDeferredValue,
  useEffect,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { ColumnLayout } from './ColumnLayout';
import { columnsFor } from './columnsFor';
import { frameRatio } from './frameRatio';
import styles from './PictureWall.module.css';

/** The rendered cards are updated each time the list has scrolled this far. */
const STEP = 200;
/** Cards this close to the viewport are rendered too, so that their pictures load in time. */
const NEAR = 600;
/** For pictures that have not been loaded yet. */
const UNKNOWN_RATIO = 1;

interface PictureWallProps<Item> {
  label: string;
  items: readonly Item[];
  keyOf: (item: Item) => string;
  /** The known aspect ratio of an item, if any. */
  ratioOf: (item: Item) => number | undefined;
  /** The aspect ratio of an item's frame, from that of a picture in it. For items with several pictures. */
  frameOf?: (item: Item, pictureRatio: number) => number;
  /** The space below each picture. */
  captionHeight: number;
  columnWidth: number;
  maxColumns: number;
  /** Identifies the list. A change scrolls back to the top. */
  view: string;
  /** Called when the last card comes near the viewport, for lists that load in pages. */
  onNearEnd?: () => void;
  /** Makes the wall one tab stop, in which the arrow keys move. The cards must take the `tabIndex` that they get. */
  hasArrowKeys?: boolean;
  /** Renders the card of an item, with the aspect ratio for its picture. */
  children: (item: Item, ratio: number, tabIndex: 0 | -1) => ReactNode;
}

/**
 * A virtualised grid of pictures with different aspect ratios, in columns filled row by row. It fills its container and
 * scrolls by itself. Renders only cards near the viewport.
 */
export function PictureWall<Item>(props: PictureWallProps<Item>) {
  const { label, items, keyOf, ratioOf, captionHeight, view, hasArrowKeys = false, children } = props;
  const { frameOf = (_, pictureRatio) => pictureRatio } = props;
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
      // A hidden page has no size.
      if (entry?.contentRect.width) setSize(entry.contentRect);
    });
    if (frame.current) observer.observe(frame.current);
    return () => observer.disconnect();
  }, []);

  /** The first card in view, as the user has scrolled. */
  const held = useRef<{ key: string; top: number; scrolledBy: number }>(null);
  /** Where the list was put since. */
  const placed = useRef(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the name alone decides
  useLayoutEffect(() => {
    frame.current?.scrollTo(0, 0);
    setScrolled(0);
    held.current = null;
  }, [view]);

  // Keeps that card where it is when the width changes, or cards are added above it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new layout comes with the items
  useLayoutEffect(() => {
    const { current: card } = held;
    // Without one the list is at its top. Asking the browser would lay out all new cards at once.
    if (!frame.current || !card) return;
    const index = items.findIndex((item) => keyOf(item) === card.key);
    const top = index < 0 ? Number.NaN : layout.top(index);
    // The browser has moved a list that became shorter. Setting the same position would end a smooth scroll.
    if (index >= 0 && top !== card.top) frame.current.scrollTop = top + card.scrolledBy;
    card.top = top;
    placed.current = frame.current.scrollTop;
  }, [layout]);

  const scroll = ({ currentTarget: { scrollTop } }: UIEvent) => {
    setScrolled(Math.floor(scrollTop / STEP) * STEP);
    if (scrollTop === placed.current) return;
    placed.current = Number.NaN;
    const [first = -1] = scrollTop > 0 ? layout.within(scrollTop, scrollTop + STEP) : [];
    const [item, top] = [items[first], layout.top(first)];
    held.current = item ? { key: keyOf(item), top, scrolledBy: scrollTop - top } : null;
  };

  const learn = (item: Item, index: number, { naturalWidth, naturalHeight }: HTMLImageElement) => {
    const ratio = frameRatio(frameOf(item, naturalWidth / naturalHeight));
    if (!ratio || ratioOf(item) || learned.get(keyOf(item)) === ratio) return;
    learned.set(keyOf(item), ratio);
    // Cards above the viewport keep their height for now; otherwise everything below them would jump.
    if (layout.bottom(index) < (frame.current?.scrollTop ?? 0)) return;
    layout.resize(index, card / ratio + captionHeight);
    redraw();
  };

  // What is in view is shown first.
  const reach = useDeferredValue(size.width > 0 && items.length > 0 ? STEP + NEAR : 0);
  const near = size.width > 0 ? layout.within(scrolled - NEAR, scrolled + size.height + reach) : [];
  const isNearEnd = near.includes(items.length - 1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: new items may still end near the viewport
  useEffect(() => {
    if (isNearEnd) props.onNearEnd?.();
  }, [isNearEnd, items]);
  // Keeps the focused card rendered when it is scrolled out of view.
  const shown = items[focused] && !near.includes(focused) ? [...near, focused].sort((a, b) => a - b) : near;
  const stop = items[focused] ? focused : (near[0] ?? 0);

  const steer = (event: KeyboardEvent) => {
    const steps: Record<string, number> = {
      ArrowLeft: -1,
      ArrowRight: 1,
      ArrowUp: -columns,
      ArrowDown: columns,
    };
    const next = stop + (steps[event.key] ?? Number.NaN);
    if (!hasArrowKeys || !items[next]) return;
    event.preventDefault();
    flushSync(() => setFocused(next));
    frame.current?.querySelector<HTMLElement>(`[aria-posinset="${next + 1}"] [tabindex="0"]`)?.focus();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys come from the cards inside
    <div ref={frame} onKeyDown={steer} className={styles.frame} onScroll={scroll}>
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
              {children(
                item,
                card / (layout.bottom(index) - top - captionHeight),
                hasArrowKeys && index !== stop ? -1 : 0,
              )}
            </li>
          );
        })}
      </ul>
    </div>
  );
}
