/** Minutes and seconds of the first positive value, such as "2:05"; empty without one. */
export function durationText(...candidates: unknown[]): string {
  const seconds = candidates.map(Number).find((value) => Number.isFinite(value) && value > 0);
  if (seconds === undefined) return '';
  const whole = Math.round(seconds);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}
