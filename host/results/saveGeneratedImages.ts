/*
 * Publishes a batch of results into one output folder, with up to three saves running at a time
 * and each outcome stored at the index of its source. A source with a result key passes through
 * `saveOnce`, which answers from a receipt or hands over to `saveOne`; a source without one goes
 * to `saveOne` directly. There the content is written into a temporary folder first and gets its
 * final name last, and an error on the way becomes a failure entry instead of ending the batch.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  SavedImageResult,
  SaveGeneratedImagesRequest,
  SaveGeneratedImagesResult,
} from '../../contracts/bridge/resultChannels';
import { uniqueStamp } from '../../contracts/values/stamps';
import type { HostContext } from '../bridge/HostContext';
import { logLocalStep } from '../cloud/logLocalStep';
import { joinNames } from '../files/joinNames';
import { writeToDisk } from '../files/writeToDisk';
import { chooseFileNames } from './chooseFileNames';
import { openResult } from './openResult';
import { publishFile, unfinished } from './publishFile';
import { resolveOutputFolder } from './resolveOutputFolder';
import { type SaveStage, saveFailure } from './saveFailure';
import { holdName, isNameOfOther, publishedPath, receiptPath, writeReceipt } from './saveReceipts';
import { makeTemporaryFolder, type TemporaryFolder } from './temporaryFolders';

type Host = Pick<HostContext, 'cloud' | 'desktop' | 'userData'>;

/**
 * One allowance for the whole call, not for each image: an image whose turn comes after 100
 * seconds has 80 left.
 */
const downloadTimeMs = 180_000;
const atOnce = 3;

/** Saves results into the user's folder. A failed result doesn't affect the others. */
export async function saveGeneratedImages(
  host: Host,
  request: SaveGeneratedImagesRequest,
): Promise<SaveGeneratedImagesResult> {
  const started = Date.now();
  const deadline = started + downloadTimeMs;
  const sources: unknown[] = Array.isArray(request.images) ? request.images : [];
  const folder = targetFolder(host, request);
  // Chosen once for the whole batch, so a retry after ENOSPC asks for the same name again.
  const names = chooseFileNames(request, sources.length, uniqueStamp(), folder);
  const results: SavedImageResult[] = [];

  try {
    await mkdir(folder, { recursive: true });
    const save = async (index: number) => {
      // An entry that isn't a string still takes its turn, which keeps `results` aligned with
      // `request.images`.
      const asset = typeof sources[index] === 'string' ? sources[index] : '';
      const key = request.resultKeys?.[index];
      const place = {
        folder,
        name: names[index] ?? '',
        deadline,
        saveAgain: request.saveAgain,
      };
      results[index] = await (key
        ? saveOnce(host, asset, index, place, key)
        : saveOne(host, asset, index, place));
    };
    // The lanes share one iterator.
    const waiting = sources.keys();
    const saveInTurn = async () => {
      // Taking an index removes it for the other lanes, so no image is saved twice. With five
      // images the lanes start on 0, 1 and 2, and the first to finish takes 3.
      for (const index of waiting) await save(index);
    };
    await Promise.all(Array.from({ length: atOnce }, saveInTurn));
    // Concurrent saves may have run each other out of space, so retry those one by one.
    for (const { index, errorCode } of results)
      if (errorCode === 'ENOSPC' && Date.now() < deadline) await save(index);
    // Some systems can't do this for a folder; the files themselves are safe already.
    await writeToDisk(folder, 'r').catch(() => {});
  } catch (error) {
    // If `mkdir` fails, no lane has started. Each source then gets its own failure, so the reply
    // still has `expectedCount` entries.
    for (const index of sources.keys()) results[index] = saveFailure(index, 'directory', error);
  }

  await log(host, results, Date.now() - started);
  return {
    savedPaths: results.map(({ path }) => path),
    results,
    failures: results.filter(({ ok }) => !ok).map(({ error }) => error),
    savedCount: results.filter(({ ok }) => ok).length,
    expectedCount: sources.length,
  };
}

function targetFolder(host: Host, { outputDir, subDirs }: SaveGeneratedImagesRequest): string {
  const names = Array.isArray(subDirs) ? subDirs.filter(Boolean) : [];
  return joinNames(resolveOutputFolder(host, outputDir), names);
}

interface Place {
  folder: string;
  name: string;
  /**
   * A point in time in milliseconds, not a duration.
   */
  deadline: number;
  saveAgain?: boolean;
  /**
   * Set by `saveOnce` only. Without it, `saveOne` neither checks who held a name nor writes a
   * receipt.
   */
  receipt?: string;
}

/** By receipt: a reloaded page can ask again while the save for its predecessor is still running. */
const runningSaves = new WeakMap<Host, Map<string, Promise<SavedImageResult>>>();

async function saveOnce(
  host: Host,
  asset: string,
  index: number,
  place: Place,
  key: string,
): Promise<SavedImageResult> {
  const receipt = receiptPath(host, place.folder, key);
  const running = runningSaves.get(host) ?? new Map();
  runningSaves.set(host, running);
  // A loop, because several callers can wake from the same save. The first registers its own
  // promise, and the next must find that one and wait again.
  while (running.has(receipt)) await running.get(receipt);
  const saving = publishedPath(host, receipt)
    .then((path) =>
      path && !place.saveAgain
        ? { index, ok: true, path, error: '' }
        : saveOne(host, asset, index, { ...place, receipt }),
    )
    .finally(() => running.delete(receipt));
  // No `await` may come between the loop above and this line, or two callers could both find the
  // receipt free.
  running.set(receipt, saving);
  return saving;
}

async function saveOne(host: Host, asset: string, index: number, place: Place): Promise<SavedImageResult> {
  // Moves along with the work, so that the catch block can report which step failed.
  let stage: SaveStage = 'read';
  let temporary: TemporaryFolder | undefined;
  try {
    const source = await openResult(host, asset, place.deadline);
    stage = 'write';
    temporary = await makeTemporaryFolder(host, place.folder);
    const file = join(temporary.path, place.name + unfinished);
    stage = source.stage;
    const extension = await source.writeInto(file);
    stage = 'write';
    const { receipt } = place;
    // The callback turns down a name that another receipt holds. Otherwise it writes the receipt
    // while the content is still in the temporary file.
    const path = await publishFile(file, place.name, extension, async (chosen) => {
      if (!receipt) return true;
      if (await isNameOfOther(host, receipt, chosen)) return false;
      await writeReceipt(host, receipt, file, chosen);
      return true;
    });
    if (receipt) await holdName(host, receipt, path);
    return { index, ok: true, path, error: '' };
  } catch (error) {
    return saveFailure(index, stage, error);
  } finally {
    // Also runs after a success. It is undefined if opening the source failed, as the folder is
    // made after that.
    await temporary?.remove();
  }
}

function log(host: Host, results: SavedImageResult[], duration_ms: number): Promise<void> {
  const failed = results.filter(({ ok }) => !ok);
  const saved_count = results.length - failed.length;
  // With one failure among four results, `ok` is false but the status is 200 with 'partial-save'.
  // Four failures give 0 and 'save-failed'.
  const ok = failed.length === 0;
  return logLocalStep(host, {
    path: 'save-generated-images',
    ok,
    status: ok || saved_count > 0 ? 200 : 0,
    statusText: ok ? 'OK' : saved_count > 0 ? 'partial-save' : 'save-failed',
    response: {
      duration_ms,
      count: results.length,
      saved_count,
      failures: failed.length,
      errors: failed.map(({ index, errorCode, stage }) => ({ index, errorCode, stage })),
    },
  });
}
