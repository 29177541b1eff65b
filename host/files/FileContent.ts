import { open } from 'node:fs/promises';
import { retryWhileHeld } from '../../desktop/system/retryWhileHeld';

/** Bytes that can be read at any position without holding all of them in memory. */
export interface FileContent {
  readonly size: number;
  /** Fewer than `length` at the end. */
  read(position: number, length: number): Promise<Buffer>;
}

export const contentOfBytes = ({ buffer, byteOffset, length: size }: Uint8Array): FileContent => ({
  size,
  read: async (position, length) =>
    Buffer.from(buffer, byteOffset, size).subarray(position, position + length),
});

export async function withFileContent<Result>(
  path: string,
  use: (content: FileContent) => Promise<Result>,
): Promise<Result> {
  const file = await retryWhileHeld(() => open(path));
  const read = async (position: number, length: number) => {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.allocUnsafe(length), position });
    return buffer.subarray(0, bytesRead);
  };
  try {
    return await use({ size: (await file.stat()).size, read });
  } finally {
    await file.close();
  }
}
