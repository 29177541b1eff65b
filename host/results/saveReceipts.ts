import { createHash } from 'node:crypto';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { retryWhileHeld } from '../../desktop/system/retryWhileHeld';
import type { HostContext } from '../bridge/HostContext';
import { limitFolder } from '../files/limitFolder';

// A page records where its results are only after the last file of a call. If it ends before that, it asks for all of
// them again. The receipts let the host answer with the files that it has already published.

type Owner = Pick<HostContext, 'userData'>;

/** Two for each file; several times the largest batch. */
const mostReceipts = 20_000;

const receiptsFolder = (owner: Owner): string => join(owner.userData, 'save-receipts');

export const receiptPath = (owner: Owner, folder: string, resultKey: string): string =>
  join(receiptsFolder(owner), createHash('sha256').update(`${folder}\n${resultKey}`).digest('hex'));

/** Names whose picture a receipt stands for. */
const namePath = (owner: Owner, path: string): string => receiptPath(owner, 'name', path);

/** As long as cards. */
const namesHeldMs = 48 * 3_600_000;

/**
 * Whether another picture has had the name. Its file may have been moved since, but its card still names it, and would
 * show and copy whatever is saved there.
 */
export async function isNameOfOther(owner: Owner, receipt: string, path: string): Promise<boolean> {
  const mark = await retryWhileHeld(() => readFile(namePath(owner, path), 'utf8')).catch(() => '');
  const [holder = '', since] = mark.split(' ');
  return holder !== '' && holder !== basename(receipt) && Date.now() - Number(since) < namesHeldMs;
}

/** Linking and renaming keep both values, so they identify a file before it has its name. */
async function fileIdentity(path: string): Promise<string> {
  const { size, mtimeMs } = await stat(path);
  return `${size} ${mtimeMs}`;
}

/** Receipts that the disk refused. They still count until the host ends. */
const unwritten = new WeakMap<Owner, Map<string, string>>();

/** Called before `temporary` is published as `path`, so that no published file lacks its receipt. */
export async function writeReceipt(
  owner: Owner,
  receipt: string,
  temporary: string,
  path: string,
): Promise<void> {
  const held = unwritten.get(owner) ?? new Map<string, string>();
  unwritten.set(owner, held);
  try {
    const text = JSON.stringify({ path, identity: await fileIdentity(temporary) });
    held.set(receipt, text);
    await mkdir(dirname(receipt), { recursive: true });
    await writeFile(receipt, text, { flush: true });
    held.delete(receipt);
  } catch {
    // A paid result is saved even when the host's own disk is full.
  }
}

/** Called once `path` is published: until then, another picture may still get the name. */
export const holdName = (owner: Owner, receipt: string, path: string): Promise<void> =>
  writeFile(namePath(owner, path), `${basename(receipt)} ${Date.now()}`).catch(() => {});

/** The file of a receipt. Empty if it was never published, is gone, or another file has its name. */
export async function publishedPath(owner: Owner, receipt: string): Promise<string> {
  try {
    const { path, identity } = JSON.parse(
      unwritten.get(owner)?.get(receipt) ?? String(await retryWhileHeld(() => readFile(receipt))),
    );
    return (await fileIdentity(path)) === identity ? path : '';
  } catch {
    return '';
  }
}

export const limitReceipts = (owner: Owner): Promise<void> =>
  limitFolder(receiptsFolder(owner), mostReceipts);
