const gap = 16;

/**
 * The number of columns that fit a width, and the width of their cards. Cards are at least `columnWidth` wide, except
 * in a single column, and grow once there are `maxColumns`.
 */
export function columnsFor(width: number, columnWidth: number, maxColumns: number) {
  const fitting = Math.floor((width + gap) / (columnWidth + gap));
  const columns = Math.min(maxColumns, Math.max(1, fitting));
  return { columns, card: (width + gap) / columns - gap, gap };
}
