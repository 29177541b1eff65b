/*
 * Prepares the folder of a package and writes text files into it, answering the paths written.
 * Both steps resolve the folder through `resolveOutputFolder`, so a page can pass the prepared
 * folder straight back. Files are written one after another, and those before a refused path stay.
 */
import { mkdir } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import type { ProductPackageFile } from '../../contracts/bridge/resultChannels';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import type { HostContext } from '../bridge/HostContext';
import { joinNames } from '../files/joinNames';
import { replaceFile } from '../files/replaceFile';
import { usableName } from '../files/usableName';
import { resolveOutputFolder } from './resolveOutputFolder';

/** Creates the folder of a product's package, or reuses it. */
export async function prepareProductPackage(
  host: Pick<HostContext, 'desktop'>,
  request: { parentDir?: string; folderName?: string },
): Promise<{ ok: true; outputDir: string }> {
  const parent = resolveOutputFolder(host, request.parentDir);
  const outputDir = joinNames(parent, [request.folderName || '商品素材包']);
  await mkdir(outputDir, { recursive: true });
  return { ok: true, outputDir };
}

/** Writes text files, confined to the package's folder and replacing those of an earlier run. */
export async function writeProductPackage(
  host: Pick<HostContext, 'desktop'>,
  request: {
    outputDir: string;
    files: ProductPackageFile[];
  },
): Promise<{ ok: true; written: string[] }> {
  // An empty folder would resolve to the default root itself and put the files there, outside any
  // package.
  if (!String(request.outputDir ?? '').trim()) throw new Error('缺少输出目录');
  const outputDir = resolveOutputFolder(host, request.outputDir);
  // The folder may be gone or never prepared; `recursive` also accepts one that exists.
  await mkdir(outputDir, { recursive: true });
  const written: string[] = [];
  for (const { relativePath, content } of Array.isArray(request.files) ? request.files : []) {
    const path = join(outputDir, ...safeParts(relativePath));
    await replaceFile(path, String(content ?? ''), { mode: 0o666 });
    written.push(path);
  }
  return { ok: true, written };
}

function safeParts(relativePath: string): string[] {
  const path = String(relativePath ?? '')
    .replaceAll('\\', '/')
    .trim();
  const parts = path.split('/').filter(Boolean);
  // Tests the whole path for being absolute, because splitting has already dropped the leading
  // slash: `/etc/x` would pass as `etc` and `x`. A `..` anywhere is refused, even where the path
  // would end up inside.
  if (parts.length === 0 || isAbsolute(path) || parts.includes('..')) throw new Error('写入文件路径不合法');
  return parts.map((part) => usableName(safeFilePart(part)));
}
