import { stat } from 'node:fs/promises';
import { uniqueStamp } from '../../contracts/values/stamps';
import { copyContent } from './copyContent';
import { errorCode } from './errorCode';

/** A large file takes a second to parse, and requests for it come in bursts. */
const KEPT_MS = 60_000;

/** Keeps parsed JSON files in memory while they are in use and unchanged on disk. */
export class ParsedFileCache<Content> {
  readonly #load: (path: string) => Promise<Content>;
  readonly #entries = new Map<string, { stamp: string; content: Promise<Content>; expiry: NodeJS.Timeout }>();

  /** `load` throws an error without a code when the file is damaged. */
  constructor(load: (path: string) => Promise<Content>) {
    this.#load = load;
  }

  /** Concurrent reads share one parse. */
  async read(path: string): Promise<Content> {
    const stamp = await stampOf(path);
    const last = this.#entries.get(path);
    const content = last?.stamp === stamp ? last.content : this.#load(path);
    this.#keep(path, stamp, content);
    return content.catch((error) => {
      this.forget(path);
      throw error;
    });
  }

  /**
   * For a caller that writes the file back. Null when the file is missing, or is damaged and has been copied aside.
   * Any other read error is thrown, since treating it as an empty file would erase the content.
   */
  async readToChange(path: string): Promise<Content | null> {
    try {
      return await this.read(path);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return null;
      if (errorCode(error)) throw error;
      await copyContent(path, path.replace(/\.json$/, `-damaged-${uniqueStamp()}.json`));
      return null;
    }
  }

  /** Caches what the caller has just written. */
  async written(path: string, content: Content): Promise<void> {
    this.#keep(path, await stampOf(path), Promise.resolve(content));
  }

  forget(path: string): void {
    clearTimeout(this.#entries.get(path)?.expiry);
    this.#entries.delete(path);
  }

  #keep(path: string, stamp: string, content: Promise<Content>): void {
    this.forget(path);
    this.#entries.set(path, { stamp, content, expiry: setTimeout(() => this.forget(path), KEPT_MS).unref() });
  }
}

/** Differs after every change of the file. */
async function stampOf(path: string): Promise<string> {
  const { ino, size, mtimeNs } = await stat(path, { bigint: true });
  return [ino, size, mtimeNs].join();
}
