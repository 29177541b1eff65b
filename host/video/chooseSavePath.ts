/*
 * Asks the user where to save a file, proposing a cleaned and shortened name in the downloads
 * folder. The extension is split off first and added back last, so that neither step can damage
 * it.
 */
import { join } from 'node:path';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import type { HostContext } from '../bridge/HostContext';
import { shortenName } from '../files/shortenName';

const dialogs = {
  audio: { title: '保存音频', filters: [{ name: 'MP3 音频', extensions: ['mp3'] }] },
  video: { title: '保存视频', filters: [{ name: '视频', extensions: ['mp4', 'mov', 'webm', 'mkv', 'avi'] }] },
  any: { title: '保存文件', filters: [] },
};

/** Splits a name from a page, so that making the stem safe and short never cuts the extension off. */
export function splitFileName(fileName: unknown): { stem: string; extension: string } {
  const name = typeof fileName === 'string' ? fileName.trim() : '';
  // The greedy first group splits at the last dot: "a.b.mp4" gives "a.b" and "mp4". Without a
  // match the whole name is the stem.
  const [, stem = name, extension = ''] = /^(.*)\.([a-z0-9]{2,5})$/is.exec(name) ?? [];
  return { stem: safeFilePart(stem), extension };
}

/** Null when the user cancels. */
export function chooseSavePath(
  host: HostContext,
  fileName: unknown,
  kind: keyof typeof dialogs,
): Promise<string | null> {
  const { desktop } = host;
  const { stem, extension } = splitFileName(fileName);
  // A name without a recognised extension gets mp4 for the kind "any" as well.
  const ending = `.${extension || (kind === 'audio' ? 'mp3' : 'mp4')}`;
  const folder = desktop.folders.path('downloads');
  return desktop.dialogs.save({
    ...dialogs[kind],
    defaultPath: join(folder, shortenName(stem, ending, folder) + ending),
    owner: desktop.windows.focused() ?? host.mainWindow(),
  });
}
