import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { asArray } from '../../../contracts/values/records';
import { type AccountScope, scopedStorageKey } from '../../base/accountScope';
import { writeWithReserve } from '../../base/storageReserve';
import { surroundings } from '../../base/surroundings';
import { isWritten } from '../../base/writeIfRoom';
import type { GenerationTask } from './GenerationTask';
import { stageOf } from './requestStage';

/**
 * Finished pictures whose records have expired or made room for newer ones. A form still counts them as made, so that
 * an order which goes on after a weekend, or a large batch, isn't paid for again.
 */

export const MADE_PICTURES_KEY = 'orvx.pictures.made.v1';
export const PICTURES_KEPT_MS = 60 * 24 * 60 * 60_000;
const MOST = 2_000;

/** A record without what only its card needs. */
type MadePicture = Pick<GenerationTask, 'id' | 'page' | 'businessMode' | 'status' | 'createdAt' | 'details'>;

let last: { text: string; pictures: readonly GenerationTask[] } = { text: '', pictures: [] };

/** The newest first. */
export function readMadePictures(
  key: string = scopedStorageKey(MADE_PICTURES_KEY),
): readonly GenerationTask[] {
  const text = surroundings.storage.getItem(key) ?? '[]';
  if (text === last.text) return last.pictures;
  try {
    last = { text, pictures: asArray(JSON.parse(text)) as GenerationTask[] };
  } catch {
    last = { text, pictures: [] };
  }
  return last.pictures;
}

const dateOf = ({ createdAt = '' }: MadePicture): number => Date.parse(createdAt);

const isFresh = (picture: MadePicture): boolean => surroundings.now() - dateOf(picture) < PICTURES_KEPT_MS;

/** Call when an account's task list drops all but the `kept` records. False when storage refuses their pictures. */
export function keepMadePictures(
  tasks: readonly GenerationTask[],
  kept: readonly GenerationTask[],
  scope?: Pick<AccountScope, 'accountScope'>,
): boolean {
  const key = scopedStorageKey(MADE_PICTURES_KEY, scope);
  const staying = new Set(kept);
  const made = tasks
    .filter((task) => !staying.has(task) && task.details?.pictureKey && stageOf(task) === 'saved')
    .map(({ id, page, businessMode, status, createdAt, details }): MadePicture => {
      const { pictureKey = '', pictureRound } = details ?? {};
      const named = { pictureKey, ...(pictureRound && { pictureRound }) };
      return { id, page, businessMode, status, createdAt, details: named };
    });
  const ids = new Set(made.map(({ id }) => id));
  return writeWithReserve(() => {
    // At each try, since making room can shorten the list.
    const known = readMadePictures(key);
    const pictures = [...made, ...known.filter(({ id }) => !ids.has(id))]
      .filter(isFresh)
      .sort((a, b) => dateOf(b) - dateOf(a))
      .slice(0, MOST);
    const isSame = made.length === 0 && pictures.length === known.length;
    return isSame || isWritten(key, JSON.stringify(pictures));
  });
}

export const madePictures = (page: PageKey, businessMode: BusinessMode): GenerationTask[] =>
  readMadePictures().filter(
    (picture) => picture.page === page && picture.businessMode === businessMode && isFresh(picture),
  );

/** Pictures that were made before this time may have been dropped from the full list. */
export function madePicturesSince(pictures = readMadePictures()): number {
  const oldest = pictures[MOST - 1];
  return oldest ? dateOf(oldest) : 0;
}
