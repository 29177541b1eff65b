/** The first and last page and the two on each side of the current one; a text marks a gap. */
export function pagerItems(current: number, count: number): (number | string)[] {
  const near = [-2, -1, 0, 1, 2].map((offset) => current + offset).filter((page) => page > 1 && page < count);
  const pages = [...new Set([1, ...near, count])];
  return pages.flatMap((page, index) =>
    page - (pages[index - 1] ?? 0) > 1 ? [`gap-${page}`, page] : [page],
  );
}
