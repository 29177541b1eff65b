import { pauseAfterFailures } from '../../base/createPollBackoff';
import { isWithin } from '../../base/isWithin';
import { pageWide, surroundings } from '../../base/surroundings';
import type { ShownSaveOutcome } from './saveResults';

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
 * Whether an incomplete save waits for its next try, or a save is under way. Whoever saves by themselves leaves the
 * task alone until then, and its card keeps its words.
 */
export function isResultSavePaused(key: string): boolean {
  const save = saves().get(key);
  if (!save) return false;
  return save.isUnderWay || isPausing(save);
}

/**
 * Saves the results that the key names (whose, of which request, which of them, into which folder) once, however many
 * ask for it and however often. After an incomplete save, `save` is given the paths of what is there already, and is
 * called again only after ever longer pauses; until then the last outcome stands.
 */
export function saveResultOnce(
  key: string,
  save: (savedPaths: readonly string[]) => Promise<ShownSaveOutcome>,
  options: {
    /** What the record has noted of earlier saves. */
    savedPaths?: readonly string[];
    /** The user asks: now, and for all of them. */
    byUser?: boolean;
  } = {},
): Promise<ShownSaveOutcome> {
  const last = saves().get(key);
  if (last && (last.isUnderWay || (!options.byUser && (last.failures === 0 || isPausing(last))))) {
    return last.outcome;
  }
  // The record may know of files that were saved from elsewhere in the client.
  const { savedPaths: noted = [] } = options;
  const earlier = (last?.savedPaths ?? noted).map((path, place) => path || noted[place] || '');
  // Where one can't be saved again, its first file still counts.
  const outcome = save(options.byUser ? [] : earlier).then((result) => ({
    ...result,
    savedPaths: keepEarlier(result.savedPaths, earlier),
  }));
  const current: ResultSave = {
    outcome,
    isUnderWay: true,
    savedPaths: earlier,
    failures: options.byUser ? 0 : (last?.failures ?? 0),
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

/** A save that failed as a whole names no paths at all. */
function keepEarlier(paths: readonly string[], earlier: readonly string[]): string[] {
  const places = Math.max(paths.length, earlier.length);
  return Array.from({ length: places }, (_, place) => paths[place] || earlier[place] || '');
}
