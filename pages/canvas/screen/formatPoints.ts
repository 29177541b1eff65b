/** Whole amounts without decimals, others with two; a dash for anything that is no number. */
export function formatPoints(value: number | string | null | undefined): string {
  const amount = value === null || String(value).trim() === '' ? Number.NaN : Number(value);
  if (!Number.isFinite(amount)) return '—';
  return amount.toFixed(Number.isInteger(amount) ? 0 : 2);
}
