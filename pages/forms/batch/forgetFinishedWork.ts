import type { PageKey } from '../../../contracts/values/pages';
import { scopedStorageKey } from '../../base/accountScope';
import { storageKeys } from '../../base/storageKeys';
import { surroundings } from '../../base/surroundings';
import { isWritten } from '../../base/writeIfRoom';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { forgetFinishedTasks, GENERATION_TASK_STORAGE_KEY } from '../../tasks/records/generationTaskStore';
import { MADE_PICTURES_KEY, madePicturesSince, readMadePictures } from '../../tasks/records/madePictures';
import { readTaskList } from '../../tasks/records/storedTaskList';
import { isUnfinished, PRESSES_KEY, readPresses } from './lastPress';

/**
 * Makes room in page storage, which all accounts of a computer share: forgets the finished records of the account that
 * was away longest, or else a part of the longest list of finished pictures. False when nothing finished is left, or
 * all of it is shorter than what is `lacking`.
 */
export function forgetFinishedWork(lacking: number): boolean {
  const lengthOf = (key: string) => surroundings.storage.getItem(key)?.length ?? 0;
  const made = storageKeys(`${MADE_PICTURES_KEY}:`);
  const own = scopedStorageKey(GENERATION_TASK_STORAGE_KEY);
  const others = storageKeys(`${GENERATION_TASK_STORAGE_KEY}:`).filter(
    (key) => !`${key}:`.startsWith(`${own}:`),
  );
  if ([...made, ...others].reduce((sum, key) => sum + lengthOf(key), 0) < lacking) return false;
  return forgetFinishedTasks() || made.sort((a, b) => lengthOf(b) - lengthOf(a)).some(forgetOlderHalf);
}

/** These remember no presses: they go on from a stored form, which would order its pictures again. */
const STORED_FORMS: readonly PageKey[] = ['outfit_batch', 'pose_generation', 'ecommerce_set_designer'];
/** None of them makes more at once. */
const LAST_PICTURES = 100;

function forgetOlderHalf(madeKey: string): boolean {
  const accountScope = madeKey.slice(madeKey.lastIndexOf(':') + 1);
  const pictures = readMadePictures(madeKey);
  const tasks = readTaskList(scopedStorageKey(GENERATION_TASK_STORAGE_KEY, { accountScope }));
  const forms = storageKeys(`${PRESSES_KEY}:`)
    .filter((key) => key.endsWith(`:${accountScope}`))
    .map((key) => {
      const [, businessMode, page] = key.split(':');
      const isOfForm = (task: GenerationTask) => task.page === page && task.businessMode === businessMode;
      const history = [...tasks, ...pictures].filter(isOfForm);
      const presses = readPresses(key).filter(({ at }) => at > madePicturesSince(pictures));
      return { key, presses, unfinished: presses.filter((press) => isUnfinished(press, history)) };
    });
  const nameOf = ({ details }: GenerationTask) => details?.pictureKey ?? '';
  const lastOf = (page: PageKey) =>
    [...new Set(pictures.filter((picture) => picture.page === page).map(nameOf))].slice(0, LAST_PICTURES);
  const needed = new Set([
    ...STORED_FORMS.flatMap(lastOf),
    ...forms.flatMap(({ unfinished }) => unfinished.flatMap(({ keys }) => keys)),
  ]);
  const spare = pictures.map(nameOf).filter((name) => !needed.has(name));
  const forgotten = new Set(spare.slice(spare.length / 2));
  if (forgotten.size === 0) return false;
  // First the complete orders, which would look unfinished without their pictures.
  for (const { key, presses } of forms)
    isWritten(key, JSON.stringify(presses.filter(({ keys }) => !keys.some((name) => forgotten.has(name)))));
  return isWritten(madeKey, JSON.stringify(pictures.filter((picture) => !forgotten.has(nameOf(picture)))));
}
