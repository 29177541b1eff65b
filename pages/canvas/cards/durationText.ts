import { clockText } from '../../ui/clockText';

/** Minutes and seconds of the first positive value, such as "2:05"; empty without one. */
export function durationText(...candidates: unknown[]): string {
  const seconds = candidates.map(Number).find((value) => Number.isFinite(value) && value > 0);
  return seconds === undefined ? '' : clockText(Math.round(seconds));
}
