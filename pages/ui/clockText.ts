import { twoDigits } from '../../contracts/values/twoDigits';

/** Minutes and whole seconds, such as "2:05". */
export const clockText = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${twoDigits(Math.floor(seconds % 60))}`;
