/*
 * Picks names by falling back: the request's own names, then its numbers, then the base name with
 * stamp and position. A list that does not fit is passed over as a whole.
 */
import type { SaveGeneratedImagesRequest } from '../../contracts/bridge/resultChannels';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import { twoDigits } from '../../contracts/values/twoDigits';
import { shortenName } from '../files/shortenName';

/** The longest suffix that publishing may append. */
const longestEnding = '_9999.jpeg';

/** One name for each result, without its ending. The names need not differ: publishing finds free ones. */
export function chooseFileNames(
  request: SaveGeneratedImagesRequest,
  count: number,
  stamp: string,
  folder: string,
): string[] {
  // The ending is added after shortening, with room kept for it and the publishing suffix, so a
  // long name never loses its number.
  const shorten = (name: string | undefined, ending = '') =>
    shortenName(safeFilePart(name), ending + longestEnding, folder) + ending;
  const { imageBaseNames: names, imageNumbers: numbers } = request;
  if (isFullList(names, count) && names.every((name) => typeof name === 'string' && name.trim())) {
    return names.map((name) => shorten(name.trim()));
  }
  // For two results [3, 1] gives "3" and "1", while [1, 1] falls through to the base name.
  if (isFullList(numbers, count) && numbers.every(isCount) && new Set(numbers).size === count) {
    return numbers.map(String);
  }
  return Array.from({ length: count }, (_, index) =>
    shorten(request.baseName, `_${stamp}_${twoDigits(index + 1)}`),
  );
}

const isFullList = <Item>(list: Item[] | undefined, count: number): list is Item[] =>
  Array.isArray(list) && list.length === count;

const isCount = (value: unknown): boolean => Number.isSafeInteger(value) && Number(value) >= 1;
