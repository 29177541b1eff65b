/** A flag that the service may send as a boolean, a number or a word. */
export function parseLooseBoolean(value: unknown, fallback: boolean): boolean {
  if (typeof value === 'boolean') return value;
  if (typeof value === 'number') return value > 0;
  const word = typeof value === 'string' ? value.trim() : '';
  if (/^(?:true|1|yes|y)$/i.test(word)) return true;
  return /^(?:false|0|no|n)$/i.test(word) ? false : fallback;
}
