import { pauseAfterFailures } from '../../base/createPollBackoff';
import { isWithin } from '../../base/isWithin';
import { pageWide, surroundings } from '../../base/surroundings';
import { fileExists, type ShownSaveOutcome } from './saveResults';

interface ResultSave {
  /** Of the save under way, else of the last one. */
  outcome: Promise<ShownSaveOutcome>;
  isUnderWay: boolean;
  savedPaths: readonly string[];
  failures: number;
  endedAt: number;
}

const saves = pageWide(() => new Map<string, ResultSave>());

const isPausing = ({ failures, endedAt }: ResultSave): boolean =>
  failures > 0 && isWithin(pauseAfterFailures(failures), endedAt);

/**
 * Whether a save is in progress or an incomplete one is waiting to retry. Automatic savers skip the task until
 * then, and its card keeps its status.
 */
export function isResultSavePaused(key: string): boolean {
  const save = saves().get(key);
  if (!save) return false;
  return save.isUnderWay || isPausing(save);
}

/**
 * Saves the results identified by the key (account, request, results, folder) once, for any number of callers.
 * After an incomplete save, `save` receives the paths already written and is retried with growing delays; until
 * then callers get the last outcome.
 */
export function saveResultOnce(
  key: string,
  save: (savedPaths: readonly string[]) => Promise<ShownSaveOutcome>,
  options: {
    /** Paths recorded by earlier saves. */
    savedPaths?: readonly string[];
    /** A manual save, which doesn't wait for the next retry. */
    byUser?: boolean;
    /** Writes all pictures once more. */
    anew?: boolean;
  } = {},
): Promise<ShownSaveOutcome> {
  const last = saves().get(key);
  const { savedPaths: noted = [], byUser = false, anew = false } = options;
  if (last && (last.isUnderWay || (!byUser && (last.failures === 0 || isPausing(last))))) {
    return last.outcome;
  }
  // The record may know of files that were saved from elsewhere in the client.
  const earlier = (last?.savedPaths ?? noted).map((path, place) => path || noted[place] || '');
  const saveMissing = async () => {
    const files = await existingFiles(earlier);
    const result = await save(anew ? [] : files);
    // Where one can't be saved again, its first file still counts.
    return { ...result, savedPaths: keepEarlier(result.savedPaths, files) };
  };
  const outcome = saveMissing();
  const current: ResultSave = {
    outcome,
    isUnderWay: true,
    savedPaths: earlier,
    failures: byUser ? 0 : (last?.failures ?? 0),
    endedAt: 0,
  };
  saves().set(key, current);
  const end = (result?: ShownSaveOutcome) => {
    current.isUnderWay = false;
    current.savedPaths = result?.savedPaths ?? earlier;
    current.failures = result?.complete ? 0 : current.failures + 1;
    current.endedAt = surroundings.now();
  };
  outcome.then(end, () => end());
  return outcome;
}

/** The user may have moved or deleted some since. */
const existingFiles = (paths: readonly string[]): Promise<string[]> =>
  Promise.all(paths.map(async (path) => (path && (await fileExists(path)) ? path : '')));

/** A save that failed entirely returns no paths. */
function keepEarlier(paths: readonly string[], earlier: readonly string[]): string[] {
  const places = Math.max(paths.length, earlier.length);
  return Array.from({ length: places }, (_, place) => paths[place] || earlier[place] || '');
}
