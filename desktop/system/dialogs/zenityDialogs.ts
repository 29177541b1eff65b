import { existsSync } from 'node:fs';
import { extname } from 'node:path';
import type { Dialogs, MessageOptions, OpenDialogOptions, SaveDialogOptions } from '../../Desktop';
import { fileNameLocale } from '../fileNameLocale';
import { type ProgramEnd, runProgram } from '../runProgram';
import { withOwnerBlocked } from './withOwnerBlocked';

/** Nothing but this stands between two paths, since each begins with a slash and none ends with one. */
const separator = '//';

function ask(owner: SaveDialogOptions['owner'], options: string[]): Promise<ProgramEnd> {
  return withOwnerBlocked(owner, (window) =>
    runProgram('zenity', [...(window === null ? [] : ['--modal', `--attach=${window}`]), ...options], {
      environment: fileNameLocale(),
      endsWithUs: true,
    }),
  );
}

function fileOptions({ title, defaultPath, filters = [] }: SaveDialogOptions): string[] {
  return [
    '--file-selection',
    `--title=${title}`,
    ...(defaultPath ? [`--filename=${defaultPath}`] : []),
    ...filters.map(({ name, extensions }) => {
      const patterns = extensions.flatMap((extension) => [`*.${extension}`, `*.${extension.toUpperCase()}`]);
      return `--file-filter=${name} | ${patterns.join(' ')}`;
    }),
  ];
}

/** The last line break is the dialog's own; the path may hold others. */
const chosenText = ({ code, output }: ProgramEnd) => (code === 0 ? output.replace(/\n$/, '') : '');

async function open({ kind, ...options }: OpenDialogOptions): Promise<string[]> {
  const { defaultPath = '' } = options;
  // A folder opens itself only with a slash at its end; without one it is marked in the folder above.
  const start = kind === 'folder' && defaultPath ? `${defaultPath.replace(/\/$/, '')}/` : defaultPath;
  const answer = chosenText(
    await ask(options.owner, [
      ...fileOptions({ ...options, defaultPath: start }),
      ...(kind === 'folder' ? ['--directory'] : []),
      ...(kind === 'files' ? ['--multiple', `--separator=${separator}`] : []),
    ]),
  );
  if (!answer) return [];
  return kind === 'files' ? answer.split(separator) : [answer];
}

async function save(options: SaveDialogOptions): Promise<string | null> {
  const path = chosenText(
    await ask(options.owner, [...fileOptions(options), '--save', '--confirm-overwrite']),
  );
  const extension = options.filters?.[0]?.extensions[0];
  if (!path) return null;
  if (!extension || extname(path)) return path;
  const completed = `${path}.${extension}`;
  // Nobody was asked about this file yet: the same dialog asks, with the whole name in it.
  return existsSync(completed) ? save({ ...options, defaultPath: completed }) : completed;
}

async function message(options: MessageOptions): Promise<number> {
  const { kind, title, message, detail, buttons = ['确定'], owner } = options;
  const [first = '', ...others] = buttons;
  const last = others.pop();
  const { code, output } = await ask(owner, [
    last === undefined ? `--${kind === 'question' ? 'info' : kind}` : '--question',
    `--title=${title}`,
    `--text=${detail ? `${message}\n\n${detail}` : message}`,
    '--no-markup',
    '--width=420',
    `--ok-label=${first}`,
    ...(last === undefined ? [] : [`--cancel-label=${last}`]),
    ...others.map((label) => `--extra-button=${label}`),
  ]);
  if (code === 0) return 0;
  const chosen = others.indexOf(output.replace(/\n$/, ''));
  return chosen < 0 ? buttons.length - 1 : chosen + 1;
}

/** Dialogs of the Linux desktop. */
export const zenityDialogs: Dialogs = { open, save, message };
