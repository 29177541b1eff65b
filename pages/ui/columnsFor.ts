/** Between cards, in both directions. */
const gap = 16;

/**
 * How many columns a width has room for, and how wide their cards are. None is narrower than asked, unless there is
 * only one; once there are as many as allowed, the cards grow.
 */
export function columnsFor(width: number, columnWidth: number, maxColumns: number) {
  const fitting = Math.floor((width + gap) / (columnWidth + gap));
  const columns = Math.min(maxColumns, Math.max(1, fitting));
  return { columns, card: (width + gap) / columns - gap, gap };
}
