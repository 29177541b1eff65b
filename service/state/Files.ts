import { createHash, randomUUID } from 'node:crypto';
import { createWriteStream, existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { drawPicture } from '../drawing/drawPicture';
import type { PicturePlan } from '../drawing/PicturePlan';
import { recognizeReferences } from '../drawing/recognizeReferences';
import type { Account } from './Accounts';
import type { Uploads } from './Uploads';

export interface SavedFile {
  url: string;
  size: number;
  sha256: string;
}

/** A result that is made when it is first downloaded. */
export interface OwedFile {
  name: string;
  write(path: string): Promise<unknown>;
}

interface Owed {
  file: OwedFile;
  written: Promise<void> | null;
}

/** Stored files lie in a folder of their own each, so any name can come back as it was given. */
export class Files {
  private readonly folder: string;
  private readonly origin: string;
  private readonly plain: boolean;
  private readonly uploads: Uploads;
  private readonly owners = new Map<string, Account>();
  private readonly owed = new Map<string, Owed>();

  constructor(folder: string, origin: string, plain: boolean, uploads: Uploads) {
    this.uploads = uploads;
    this.folder = folder;
    this.origin = origin;
    this.plain = plain;
  }

  async save(owner: Account, name: string, bytes: Readable): Promise<SavedFile> {
    const id = randomUUID();
    this.owners.set(id, owner);
    await mkdir(join(this.folder, id), { recursive: true });
    const hash = createHash('sha256');
    let size = 0;
    const measure = async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        hash.update(chunk);
        size += chunk.length;
        yield chunk;
      }
    };
    await pipeline(bytes, measure, createWriteStream(this.path(id, name)));
    return { url: this.url(id, name), size, sha256: hash.digest('hex') };
  }

  /** The address of a picture that will be drawn when it is first asked for. */
  promise(owner: Account, plan: PicturePlan, request: unknown = null): string {
    // Only PNG keeps a flat colour to the last digit.
    if (this.plain) plan.format = 'png';
    return this.promiseFile(owner, {
      name: `${plan.number}.${plan.format === 'png' ? 'png' : 'jpg'}`,
      write: async (path) => {
        const { product, scene } = this.plain ? {} : await recognizeReferences(await this.uploadsIn(request));
        const first = plan.number === 1 ? { scene } : {};
        await drawPicture({ product, ...first, ...plan }, path, this.plain);
      },
    });
  }

  /** The same for any other file, such as a video. */
  promiseFile(owner: Account, file: OwedFile): string {
    const id = randomUUID();
    this.owners.set(id, owner);
    this.owed.set(id, { file, written: null });
    return this.url(id, file.name);
  }

  /** The path behind an address of this service, for routes that process the file; null for any other address. */
  async pathOf(address: string): Promise<string | null> {
    const prefix = `${this.origin}/files/`;
    if (!address.startsWith(prefix)) return null;
    const [id = '', name = ''] = address.slice(prefix.length).split(/[/?]/);
    return this.read(id, decodeURIComponent(name));
  }

  isResult(id: string): boolean {
    return this.owed.has(id);
  }

  /** The path of a file that is there to be read, or null. */
  async read(id: string, name: string): Promise<string | null> {
    const path = this.path(id, name);
    const owed = this.owed.get(id);
    if (owed) {
      owed.written ??= this.write(id, owed.file);
      await owed.written;
    }
    return existsSync(path) ? path : null;
  }

  /** Whether an address of this service's files names one that the account may use. */
  belongsTo(owner: Account, id: string): boolean {
    return this.owners.get(id) === owner;
  }

  /** The paths of the first few uploaded files that a request names. */
  private async uploadsIn(request: unknown): Promise<string[]> {
    const references = JSON.stringify(request).match(/https:\/\/[^\s",\\]+|asset_[0-9a-f]{32}/g) ?? [];
    const addresses = new Set(references.map((name) => this.uploads.assets.get(name)?.url ?? name));
    const uploads = [...addresses]
      .filter((address) => !this.isResult(address.split('/')[4] ?? ''))
      .slice(0, 4);
    return (await Promise.all(uploads.map((address) => this.pathOf(address)))).flatMap((path) => path ?? []);
  }

  private async write(id: string, file: OwedFile): Promise<void> {
    await mkdir(join(this.folder, id), { recursive: true });
    await file.write(this.path(id, file.name));
  }

  private url(id: string, name: string): string {
    return `${this.origin}/files/${id}/${encodeURIComponent(storedName(name))}`;
  }

  private path(id: string, name: string): string {
    return join(this.folder, /^[0-9a-f-]{36}$/.test(id) ? id : 'none', storedName(name));
  }
}

/** A file name that stays inside its folder and is accepted by every file system. */
function storedName(name: string): string {
  const plain = name.replaceAll(/[\\/:*?"<>|\p{Cc}]/gu, '_').replace(/^\.+/, '_');
  // File systems count bytes, and a Chinese character takes three.
  return [...plain].slice(-80).join('') || 'file';
}
