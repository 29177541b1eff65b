import { Children, type ReactNode, useLayoutEffect, useRef } from 'react';
import styles from './PictureGrid.module.css';

const GAP = 16;
const NARROWEST_COLUMN = 184;
const FEWEST_COLUMNS = 2;
/** Heights are counted in steps, so that the grid has few lines. */
const STEP = 4;

/**
 * Cards of any height in columns, filled row by row: the newest stands top left, and the order on screen is the
 * order of the Tab key.
 */
export function PictureGrid({ children }: { children: ReactNode }) {
  const grid = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const element = grid.current;
    if (!element) return;
    const cells = Array.from(element.children) as HTMLElement[];
    const arrange = () => {
      const fitting = Math.floor((element.clientWidth + GAP) / (NARROWEST_COLUMN + GAP));
      const columns = Math.max(FEWEST_COLUMNS, fitting);
      element.style.gridTemplateColumns = `repeat(${columns}, minmax(0, 1fr))`;
      // All heights are read before the first is written, so that the page is laid out once.
      const heights = cells.map((cell) => (cell.firstElementChild as HTMLElement | null)?.offsetHeight ?? 0);
      for (const [index, cell] of cells.entries()) {
        const steps = Math.ceil(((heights[index] ?? 0) + GAP) / STEP);
        cell.style.gridArea = `auto / ${(index % columns) + 1} / span ${steps} / auto`;
      }
    };
    arrange();
    const watch = new ResizeObserver(arrange);
    watch.observe(element);
    for (const { firstElementChild } of cells) if (firstElementChild) watch.observe(firstElementChild);
    return () => watch.disconnect();
  });

  return (
    <div ref={grid} className={styles.grid} style={{ gridAutoRows: STEP, columnGap: GAP }}>
      {Children.map(children, (child) => (
        <div>{child}</div>
      ))}
    </div>
  );
}
