import { existsSync } from 'node:fs';
import { extname } from 'node:path';
import type { Dialogs, MessageOptions, OpenDialogOptions, SaveDialogOptions } from '../Desktop';
import { runProgram } from './runProgram';

/** Nothing but this stands between two paths, since each begins with a slash and none ends with one. */
const separator = '//';

function fileArguments({ title, defaultPath, filters }: SaveDialogOptions): string[] {
  return [
    '--file-selection',
    `--title=${title}`,
    ...(defaultPath ? [`--filename=${defaultPath}`] : []),
    ...(filters ?? []).map(({ name, extensions }) => {
      const patterns = extensions.flatMap((extension) => [`*.${extension}`, `*.${extension.toUpperCase()}`]);
      return `--file-filter=${name} | ${patterns.join(' ')}`;
    }),
  ];
}

async function open({ kind, ...options }: OpenDialogOptions): Promise<string[]> {
  const { defaultPath } = options;
  // A folder opens itself only with a slash at its end; without one it is marked in the folder above.
  const inFolder =
    defaultPath && kind === 'folder' && !defaultPath.endsWith('/') ? `${defaultPath}/` : defaultPath;
  const { code, output } = await runProgram('zenity', [
    ...fileArguments({ ...options, ...(inFolder && { defaultPath: inFolder }) }),
    ...(kind === 'folder' ? ['--directory'] : []),
    ...(kind === 'files' ? ['--multiple', `--separator=${separator}`] : []),
  ]);
  const answer = output.replace(/\n$/, '');
  if (code !== 0 || !answer) return [];
  return kind === 'files' ? answer.split(separator) : [answer];
}

async function save(options: SaveDialogOptions): Promise<string | null> {
  const { code, output } = await runProgram('zenity', [
    ...fileArguments(options),
    '--save',
    '--confirm-overwrite',
  ]);
  const path = output.replace(/\n$/, '');
  if (code !== 0 || !path) return null;
  const extension = options.filters?.[0]?.extensions[0];
  if (!extension || extname(path)) return path;
  const completed = `${path}.${extension}`;
  // Nobody was asked about this file yet: the same dialog asks, with the whole name in it.
  return existsSync(completed) ? save({ ...options, defaultPath: completed }) : completed;
}

async function message({
  kind,
  title,
  message,
  detail,
  buttons = ['确定'],
}: MessageOptions): Promise<number> {
  const [first = '确定', ...others] = buttons;
  const last = others.pop();
  const { code, output } = await runProgram('zenity', [
    last === undefined ? `--${kind === 'question' ? 'info' : kind}` : '--question',
    `--title=${title}`,
    `--text=${detail ? `${message}\n\n${detail}` : message}`,
    '--no-markup',
    '--width=420',
    `--ok-label=${first}`,
    ...(last === undefined ? [] : [`--cancel-label=${last}`, '--default-cancel']),
    ...others.map((label) => `--extra-button=${label}`),
  ]);
  if (code === 0) return 0;
  const chosen = buttons.indexOf(output.replace(/\n$/, ''));
  return chosen >= 0 ? chosen : buttons.length - 1;
}

/** Dialogs of the Linux desktop. */
export const zenityDialogs: Dialogs = { open, save, message };
