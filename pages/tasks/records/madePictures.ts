import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { asArray } from '../../../contracts/values/records';
import { scopedStorageKey } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { GenerationTask } from './GenerationTask';
import { stageOf } from './requestStage';

/**
 * Finished pictures whose records made room for newer ones. A form still counts them as made, so a large batch isn't
 * paid for again.
 */

const KEY = 'orvx.pictures.made.v1';
const KEPT_MS = 48 * 60 * 60_000;
const MOST = 2_000;

/** A record without what only its card needs. */
type MadePicture = Pick<GenerationTask, 'id' | 'page' | 'businessMode' | 'status' | 'createdAt' | 'details'>;

let last: { text: string; pictures: readonly GenerationTask[] } = { text: '', pictures: [] };

function read(): readonly GenerationTask[] {
  const text = surroundings.storage.getItem(scopedStorageKey(KEY)) ?? '[]';
  if (text === last.text) return last.pictures;
  try {
    last = { text, pictures: asArray(JSON.parse(text)) as GenerationTask[] };
  } catch {
    last = { text, pictures: [] };
  }
  return last.pictures;
}

const isFresh = ({ createdAt = '' }: MadePicture): boolean =>
  surroundings.now() - Date.parse(createdAt) < KEPT_MS;

/** Call with the records that leave the task list. */
export function keepMadePictures(leaving: readonly GenerationTask[]): void {
  const made = leaving
    .filter((task) => task.details?.pictureKey && stageOf(task) === 'saved')
    .map(({ id, page, businessMode, status, createdAt, details }): MadePicture => {
      const { pictureKey = '', pictureRound } = details ?? {};
      const kept = { pictureKey, ...(pictureRound && { pictureRound }) };
      return { id, page, businessMode, status, createdAt, details: kept };
    });
  if (made.length === 0) return;
  const ids = new Set(made.map(({ id }) => id));
  const pictures = [...made, ...read().filter(({ id }) => !ids.has(id))].filter(isFresh).slice(0, MOST);
  writeIfRoom(scopedStorageKey(KEY), JSON.stringify(pictures));
}

export const madePictures = (page: PageKey, businessMode: BusinessMode): GenerationTask[] =>
  read().filter(
    (picture) => picture.page === page && picture.businessMode === businessMode && isFresh(picture),
  );
