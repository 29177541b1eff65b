/*
 * Shows dialogs by running `zenity` with command-line options and reading its exit code and
 * output. File dialogs share their options and take a nonzero exit as cancelled. Saving may ask a
 * second time after it has completed the name. Messages translate the exit code and the printed
 * label back to an index in the caller's buttons.
 */
import { existsSync } from 'node:fs';
import { extname } from 'node:path';
import type { Dialogs, MessageOptions, OpenDialogOptions, SaveDialogOptions } from '../../Desktop';
import { fileNameLocale } from '../fileNameLocale';
import { type ProgramEnd, runProgram } from '../runProgram';
import { withOwnerBlocked } from './withOwnerBlocked';

/** Unambiguous, because each path begins with a slash and none ends with one. */
const separator = '//';

/**
 * Only a window with an X11 number can be attached to; otherwise the dialog stands on its own.
 */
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
      // Patterns distinguish case, so `png` becomes `*.png *.PNG`.
      const patterns = extensions.flatMap((extension) => [`*.${extension}`, `*.${extension.toUpperCase()}`]);
      return `--file-filter=${name} | ${patterns.join(' ')}`;
    }),
  ];
}

/** zenity appends one line break; the path itself may contain others. */
const chosenText = ({ code, output }: ProgramEnd) => (code === 0 ? output.replace(/\n$/, '') : '');

async function open({ kind, ...options }: OpenDialogOptions): Promise<string[]> {
  const { defaultPath = '' } = options;
  // Without a trailing slash zenity selects the folder in its parent instead of opening it.
  const start = kind === 'folder' && defaultPath ? `${defaultPath.replace(/\/$/, '')}/` : defaultPath;
  const answer = chosenText(
    await ask(options.owner, [
      ...fileOptions({ ...options, defaultPath: start }),
      ...(kind === 'folder' ? ['--directory'] : []),
      ...(kind === 'files' ? ['--multiple', `--separator=${separator}`] : []),
    ]),
  );
  // An empty answer must be caught before the split, which would turn it into a list with one
  // empty path.
  if (!answer) return [];
  // `/a/x` and `/b/y` arrive as `/a/x///b/y`. The split takes the first two of the three slashes
  // and leaves the third to the second path.
  return kind === 'files' ? answer.split(separator) : [answer];
}

async function save(options: SaveDialogOptions): Promise<string | null> {
  const path = chosenText(
    await ask(options.owner, [...fileOptions(options), '--save', '--confirm-overwrite']),
  );
  const extension = options.filters?.[0]?.extensions[0];
  if (!path) return null;
  // An extension that the user typed is kept, whatever the filter says. With `pdf` as the first
  // extension, `/tmp/a` becomes `/tmp/a.pdf`, while `/tmp/a.txt` stays.
  if (!extension || extname(path)) return path;
  const completed = `${path}.${extension}`;
  // The user hasn't confirmed overwriting this name: show the dialog again with the full name.
  return existsSync(completed) ? save({ ...options, defaultPath: completed }) : completed;
}

async function message(options: MessageOptions): Promise<number> {
  const { kind, title, message, detail, buttons = ['确定'], safeButton, owner } = options;
  const closed = safeButton ?? buttons.length - 1;
  // Save, Discard and Cancel without a `safeButton` give `closed` 2, Cancel as the cancel button,
  // Save as OK and Discard as an extra button. A single button has no cancel button beside it.
  // Labels must differ, because they are compared as text.
  const cancel = buttons.length > 1 ? buttons[closed] : undefined;
  const [ok = '', ...others] = buttons.filter((label) => label !== cancel);
  // A question has two buttons of its own, so one with a single button is shown as information.
  // With a cancel button, it is a question whatever the kind.
  const { code, output } = await ask(owner, [
    cancel === undefined ? `--${kind === 'question' ? 'info' : kind}` : '--question',
    `--title=${title}`,
    `--text=${detail ? `${message}\n\n${detail}` : message}`,
    '--no-markup',
    '--width=420',
    `--ok-label=${ok}`,
    ...(cancel === undefined ? [] : [`--cancel-label=${cancel}`]),
    ...(cancel === undefined || safeButton === undefined ? [] : ['--default-cancel']),
    ...others.map((label) => `--extra-button=${label}`),
  ]);
  // OK is known by exit code 0, and an extra button by the label that zenity prints. Cancelling or
  // closing the window prints no label, so nothing is found and `closed` is the answer.
  const chosen = buttons.indexOf(code === 0 ? ok : output.replace(/\n$/, ''));
  return chosen < 0 ? closed : chosen;
}

/** Dialogs of the Linux desktop. */
export const zenityDialogs: Dialogs = { open, save, message };
