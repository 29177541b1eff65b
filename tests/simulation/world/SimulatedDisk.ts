import { sep } from 'node:path';
import { codedError } from '../../../host/files/errorCode';

export interface DiskFile {
  bytes: Buffer;
  /** Differs for every write. */
  mtimeMs?: number;
  /** Its content would survive a power cut. */
  isSynced: boolean;
}

interface DiskEvents {
  /** The time that a write or a sync takes. */
  delay(): Promise<void>;
  /** The code with which the next write fails; empty when it succeeds. */
  writeError(path: string): string;
  /** A finished file was linked to its final name. */
  published(path: string, file: DiskFile): void;
}

/** The part of `node:fs/promises` that the host saves results with, in memory. Folders exist implicitly. */
export class SimulatedDisk {
  private readonly files = new Map<string, DiskFile>();
  private readonly events: DiskEvents;
  private writes = 0;

  constructor(events: DiskEvents) {
    this.events = events;
  }

  has(path: string): boolean {
    return this.files.has(path);
  }

  /** Names survive; content that was never synced doesn't. */
  losePower(): void {
    for (const file of this.files.values()) if (!file.isSynced) file.bytes = Buffer.alloc(0);
  }

  /** Writes and syncs at once, without faults. For the simulation's own files. */
  put(path: string, bytes: Buffer): void {
    this.files.set(path, { bytes, isSynced: true });
  }

  async writeFile(
    target: string | { path: string },
    content: string | Uint8Array | AsyncIterable<Uint8Array>,
    options?: { flush?: boolean },
  ): Promise<void> {
    const path = typeof target === 'string' ? target : target.path;
    const chunks: Uint8Array[] = [];
    if (typeof content === 'string' || content instanceof Uint8Array) chunks.push(Buffer.from(content));
    else for await (const chunk of content) chunks.push(chunk);
    const code = this.events.writeError(path);
    if (code) throw codedError(code, `${code}: ${path}`);
    this.files.set(path, {
      bytes: Buffer.concat(chunks),
      mtimeMs: ++this.writes,
      isSynced: options?.flush === true,
    });
  }

  async readFile(path: string, encoding?: 'utf8'): Promise<Buffer | string> {
    const { bytes } = this.get(path);
    return encoding ? bytes.toString(encoding) : bytes;
  }

  async copyFile(from: string, to: string): Promise<void> {
    await this.writeFile(to, this.get(from).bytes);
  }

  async stat(path: string): Promise<{ size: number; mtimeMs?: number }> {
    const { bytes, mtimeMs } = this.get(path);
    return { size: bytes.length, mtimeMs };
  }

  async open(path: string, flags = 'r') {
    if (flags === 'w')
      this.files.set(path, { bytes: Buffer.alloc(0), mtimeMs: ++this.writes, isSynced: false });
    const file = this.get(path);
    return {
      path,
      stat: () => this.stat(path),
      read: async ({ buffer, position }: { buffer: Buffer; position: number }) => ({
        buffer,
        bytesRead: file.bytes.subarray(position).copy(buffer),
      }),
      sync: async () => {
        await this.events.delay();
        file.isSynced = true;
      },
      close: async () => {},
    };
  }

  async link(from: string, to: string): Promise<void> {
    const file = this.get(from);
    if (this.has(to)) throw codedError('EEXIST', `EEXIST: ${to}`);
    this.files.set(to, file);
    this.events.published(to, file);
    await this.events.delay();
  }

  async rename(from: string, to: string): Promise<void> {
    this.files.set(to, this.get(from));
    this.files.delete(from);
  }

  /** Recursive and forced. */
  async rm(path: string): Promise<void> {
    if (this.files.delete(path)) return;
    for (const name of this.files.keys()) if (name.startsWith(path + sep)) this.files.delete(name);
  }

  private get(path: string): DiskFile {
    const file = this.files.get(path);
    if (!file) throw codedError('ENOENT', `ENOENT: ${path}`);
    return file;
  }
}
