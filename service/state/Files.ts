import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';

/** Stored files lie in a folder of their own, so any name can come back as it was given. */
export class Files {
  readonly folder: string;
  readonly origin: string;

  constructor(folder: string, origin: string) {
    this.folder = folder;
    this.origin = origin;
  }

  /** A new place for a file: its id, its path on this computer and its public address. */
  async place(name: string): Promise<{ id: string; path: string; url: string }> {
    const id = randomUUID();
    await mkdir(join(this.folder, id), { recursive: true });
    return { id, path: this.path(id, name), url: this.url(id, name) };
  }

  url(id: string, name: string): string {
    return `${this.origin}/files/${id}/${encodeURIComponent(storedName(name))}`;
  }

  path(id: string, name: string): string {
    if (!/^[0-9a-f-]{36}$/.test(id)) throw new Error('Not a file id');
    return join(this.folder, id, storedName(name));
  }
}

/** A file name that stays inside its folder and is accepted by every file system. */
export function storedName(name: string): string {
  const plain = name.replaceAll(/[\\/:*?"<>|\p{Cc}]/gu, '_').replace(/^\.+/, '_');
  // File systems count bytes, and a Chinese character takes three.
  return [...plain].slice(-80).join('') || 'file';
}
