/** The page numbers that a pager shows: the first, the last and those near the current one, with markers for gaps. */
export function visiblePageNumbers(page: number, pageCount: number): (number | 'gap-before' | 'gap-after')[] {
  const span = (from: number, to: number) =>
    Array.from({ length: Math.max(0, to - from + 1) }, (_, index) => from + index);
  if (pageCount <= 7) return span(1, pageCount);
  const from = Math.min(Math.max(page - 1, 1), pageCount - 2);
  const near = span(from, Math.min(from + 2, pageCount));
  const last = near[near.length - 1] ?? pageCount;
  return [
    ...(from > 1 ? [1] : []),
    ...(from > 3 ? (['gap-before'] as const) : span(2, from - 1)),
    ...near,
    ...(last < pageCount - 2 ? (['gap-after'] as const) : span(last + 1, pageCount - 1)),
    ...(last < pageCount ? [pageCount] : []),
  ];
}
