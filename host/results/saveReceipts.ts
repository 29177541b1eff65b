import { createHash } from 'node:crypto';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { HostContext } from '../bridge/HostContext';
import { limitFolder } from '../files/limitFolder';

// A page records where its results are only after the last file of a call. If it ends before that, it asks for all of
// them again. The receipts let the host answer with the files that it has already published.

type Owner = Pick<HostContext, 'userData'>;

/** Several times the files of the largest batch. */
const mostReceipts = 10_000;

const receiptsFolder = (owner: Owner): string => join(owner.userData, 'save-receipts');

export const receiptPath = (owner: Owner, folder: string, resultKey: string): string =>
  join(receiptsFolder(owner), createHash('sha256').update(`${folder}\n${resultKey}`).digest('hex'));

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

/** The file of a receipt. Empty if it was never published, is gone, or another file has its name. */
export async function publishedPath(owner: Owner, receipt: string): Promise<string> {
  try {
    const { path, identity } = JSON.parse(
      unwritten.get(owner)?.get(receipt) ?? String(await readFile(receipt)),
    );
    return (await fileIdentity(path)) === identity ? path : '';
  } catch {
    return '';
  }
}

export const limitReceipts = (owner: Owner): Promise<void> =>
  limitFolder(receiptsFolder(owner), mostReceipts);
