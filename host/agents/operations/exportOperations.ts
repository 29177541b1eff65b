/*
 * Writes given texts and downloaded media into the run's output folder, and reports each file with
 * its grant and size. writeFiles cleans the names, checks them, and then handles one entry after
 * another, so a failure leaves the earlier files in place. The package and canvas exports differ
 * only in the input that they accept.
 */
import { mkdir, rm } from 'node:fs/promises';
import { dirname, extname } from 'node:path';
import { safeFilePart } from '../../../contracts/values/safeFilePart';
import { isShownWhenOpened } from '../../assets/localAssetTypes';
import { MAX_RESULT_BYTES } from '../../cloud/publicHttpAsset';
import { usableName } from '../../files/usableName';
import { writeWhole } from '../../files/writeWhole';
import { ExternalInputError } from '../ExternalLocalRun';
import { list, object, text } from './inputRules';
import { operation, outputGrant, publicUrl, relativePath } from './LocalOperation';
import type { RunScope } from './RunScope';

interface Export {
  directory_id: string;
  files?: { relative_path: string; content: string }[];
  media?: { relative_path: string; url: string }[];
}

export async function writeFiles({ directory_id, files = [], media = [] }: Export, run: RunScope) {
  // Names are cleaned before they are checked, because cleaning can make two of them equal:
  // "a//b.png" and "a/./b.png" end as the same path.
  const entries = [...files, ...media].map((entry) => ({
    ...entry,
    relative_path: usablePath(entry.relative_path),
  }));
  if (entries.length === 0 || !entries.every((entry) => isHarmless(entry.relative_path)))
    throw new ExternalInputError();
  await run.outputFolder(directory_id);
  if (new Set(entries.map((entry) => entry.relative_path)).size < entries.length)
    throw new ExternalInputError();
  const written = [];
  for (const entry of entries) {
    const path = await run.outputPath(directory_id, entry.relative_path);
    await run.guarded(() => mkdir(dirname(path), { recursive: true }));
    // Downloads reserve their name too: on some systems `A.png` names the same file as `a.png`.
    await writeWhole(path, Buffer.from('content' in entry ? entry.content : ''), 'wx');
    // The file written above for an entry with a url is still empty and gets its content here.
    if ('url' in entry) await download(entry.url, path, run);
    written.push(await run.fileResult(path));
  }
  return { directory_id, files: written };
}

/** The user opens these files by a double click, which must never run a program. */
const isHarmless = (path: string): boolean => isShownWhenOpened(path) || /\.(?:json|csv|srt)$/i.test(path);

/**
 * A path whose every part the system's file manager can handle, and shows as it is: marks of the writing direction could
 * make "x.exe" look like a picture.
 */
const usablePath = (path: string): string =>
  path
    .replace(/\p{Bidi_Control}/gu, '_')
    .split('/')
    .filter((part) => part !== '' && part !== '.')
    .map((part) => {
      // The last extension is cleaned apart from the stem: "photo.final.png" splits into
      // "photo.final" and ".png". For a name like ".json", extname gives no extension, so all of
      // it is the stem.
      const extension = extname(part);
      const stem = part.slice(0, part.length - extension.length);
      return usableName(safeFilePart(stem) + (extension && safeFilePart(extension)));
    })
    .join('/');

async function download(url: string, path: string, { host }: RunScope): Promise<void> {
  try {
    await host.cloud.downloadPublicHttpAssetToFile(url, path, {
      maxBytes: MAX_RESULT_BYTES,
      timeoutMs: 300_000,
    });
  } catch (error) {
    // Removes the reserved name along with any partial content. With force, a file that is already
    // gone doesn't throw and hide the first error.
    await rm(path, { force: true });
    throw error;
  }
}

const media = list(100, object({ url: publicUrl, relative_path: relativePath }, {}));
const files = list(100, object({ relative_path: relativePath, content: text(500_000, () => true) }, {}));

/**
 * Either list may be missing here, while a canvas export has to name its media. In both cases,
 * writeFiles refuses a call without entries.
 */
export const exportPackage = operation(object(outputGrant, { files, media }), writeFiles);
export const exportCanvas = operation(object({ ...outputGrant, media }, {}), writeFiles);
