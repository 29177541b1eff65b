import { createHash } from 'node:crypto';
import { appendFile, mkdir, open, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { asPlainObject, type PlainRecord } from '../../contracts/values/records';
import { queuePerKey, replaceFile } from '../files/replaceFile';
import { maskText } from './maskText';

export interface LogOwner {
  readonly userData: string;
}

const logPath = (owner: LogOwner): string => join(owner.userData, 'api_debug_2_0_1.log');

/** Paths that are logged also on success. */
const watchedPaths = [
  '/client/generation/',
  '/client/upload/',
  '/api/watermark/hidden/query',
  '/client/tickets',
  '/account/login',
];

export const shouldDebugApi = (url: URL, status: number): boolean =>
  status >= 400 || watchedPaths.some((path) => url.pathname.includes(path));

/** The address of an unanswered call for the log, without host and query. */
export const loggedAddress = (address: string): string =>
  address.replace(/https?:\/\/[^/?#]+/i, '<host>').replace(/[?#].*$/s, '') || '<invalid>';

/** A digest of the last logged reply by address. */
const loggedReplies = new Map<string, string>();
const mostReplies = 1_000;

/** Whether a GET brought the same as the time before. A running task is polled for minutes with the same reply. */
export function isRepeatedReply(method: string, url: URL, reply: string): boolean {
  if (method !== 'GET') return false;
  const digest = createHash('sha256').update(reply).digest('base64');
  if (loggedReplies.get(url.href) === digest) return true;
  if (loggedReplies.size >= mostReplies) loggedReplies.clear();
  loggedReplies.set(url.href, digest);
  return false;
}

/** Appends one line. Never fails, so that logging can't break a user's operation. */
export async function appendApiDebug(owner: LogOwner, entry: PlainRecord): Promise<void> {
  const path = logPath(owner);
  try {
    await queuePerKey(path, async () => {
      await mkdir(owner.userData, { recursive: true });
      await appendFile(path, `${JSON.stringify(entry)}\n`, { mode: 0o600 });
      if ((await stat(path)).size > 2 * tailBytes)
        await replaceFile(path, (await lastLines(path)).join('\n'));
    });
  } catch {
    // The disk may be full, or the folder gone.
  }
}

/** The masked end of the log, for attaching to a ticket. */
export async function readApiDiagnosticLog(owner: LogOwner): Promise<string> {
  const lines = await readLastLines(owner);
  return lines
    .slice(-120)
    .map((line) => maskText(line))
    .join('\n')
    .slice(-8_000);
}

/** The newest finished generation task that the log knows, or "". */
export async function latestCompletedTaskId(owner: LogOwner): Promise<string> {
  for (const line of (await readLastLines(owner)).reverse()) {
    const id = /\/client\/generation\/tasks\/([^"\\]*)/.exec(line)?.[1];
    if (id === undefined) continue;
    try {
      const reply = JSON.parse(JSON.parse(line).response ?? '{}');
      const data = asPlainObject(reply?.data);
      const taskId = decodeURIComponent(id);
      if (isCompleted(data)) return String(data.task_id ?? taskId);
    } catch {
      // A reply that was cut, or that is no JSON.
    }
  }
  return '';
}

const isCompleted = (data: PlainRecord): boolean =>
  String(data.status) === '2' ||
  [data.result_urls, data.image_urls, data.video_urls].some((urls) => Array.isArray(urls) && urls.length > 0);

const readLastLines = async (owner: LogOwner): Promise<string[]> =>
  (await lastLines(logPath(owner)).catch(() => [])).filter(Boolean);

async function lastLines(path: string): Promise<string[]> {
  const { text, isPart } = await readTail(path);
  const lines = text.split(/\r?\n/);
  // The first line may be cut, so that a secret in it would no longer be recognised.
  return isPart ? lines.slice(1) : lines;
}

/** The part of the log that is read, and kept whenever it has grown to twice as much. */
const tailBytes = 8 * 1024 * 1024;

async function readTail(path: string): Promise<{ text: string; isPart: boolean }> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const position = Math.max(0, size - tailBytes);
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(size - position), position });
    return { text: buffer.toString('utf8', 0, bytesRead), isPart: position > 0 };
  } finally {
    await file.close();
  }
}
