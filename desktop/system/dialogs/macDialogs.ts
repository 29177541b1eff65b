/*
 * Shows file and message dialogs by running JavaScript for Automation in `osascript`. A request
 * goes in as one JSON argument, and the answer comes back as JSON on standard output, while the
 * owner window is blocked. A cancelled dialog becomes null in the script runner, which the callers
 * turn into an empty list, null or the index of a button.
 */
import { basename, dirname } from 'node:path';
import type { Dialogs, SaveDialogOptions } from '../../Desktop';
import { runProgram } from '../runProgram';
import { existingFolder } from './existingFolder';
import { withOwnerBlocked } from './withOwnerBlocked';

/** JavaScript for Automation scripts. The request is passed as JSON data, so it can't inject commands. */
const beginning = `
const app = Application.currentApplication();
app.includeStandardAdditions = true;
`;

/**
 * The result is a list even for a single choice, so that one caller can read every kind. With no
 * types, `ofType` is left out, because an empty list is not the same as no restriction.
 */
const fileDialog = `${beginning}
function run([text]) {
  const { kind, title, folder, name, types } = JSON.parse(text);
  const at = folder ? { defaultLocation: Path(folder) } : {};
  app.activate();
  if (kind === 'save') return JSON.stringify([app.chooseFileName({ withPrompt: title, defaultName: name, ...at }).toString()]);
  if (kind === 'folder') return JSON.stringify([app.chooseFolder({ withPrompt: title, ...at }).toString()]);
  const many = kind === 'files';
  const chosen = app.chooseFile({ withPrompt: title, ...(types.length && { ofType: types }), multipleSelectionsAllowed: many, ...at });
  return JSON.stringify((many ? chosen : [chosen]).map(String));
}`;

/**
 * The alert gets the buttons reversed, but the answer is looked up in the request's own order: of
 * Save, Discard and Cancel, Discard gives 1. Labels must differ, because the label is all that
 * comes back.
 */
const messageDialog = `${beginning}
function run([text]) {
  const { kind, title, message, detail, buttons, safeButton = 0 } = JSON.parse(text);
  app.activate();
  const as = kind === 'error' ? 'critical' : kind === 'warning' ? 'warning' : 'informational';
  const { buttonReturned } = app.displayAlert(message, { message: detail, as, buttons: [...buttons].reverse(), defaultButton: buttons[safeButton] });
  return JSON.stringify(buttons.indexOf(buttonReturned));
}`;

/** Null when the user cancelled, which the system reports as a failure of the script. */
async function run<Answer>(
  owner: SaveDialogOptions['owner'],
  script: string,
  request: object,
): Promise<Answer | null> {
  const options = ['-l', 'JavaScript', '-e', script, JSON.stringify(request)];
  const { code, output, errors } = await withOwnerBlocked(owner, () =>
    runProgram('osascript', options, { endsWithUs: true }),
  );
  if (code === 0) return JSON.parse(output);
  // Tested only after a nonzero exit. Any other failure throws, and so does an end by a signal,
  // where `code` is null and the error text may be empty.
  if (errors.includes('-128')) return null;
  throw new Error(errors.trim() || 'The dialog could not be shown');
}

async function choose(
  kind: string,
  { title, defaultPath, filters = [], owner }: SaveDialogOptions,
): Promise<string[]> {
  const isFolder = kind === 'folder';
  // A folder that doesn't exist makes the script fail.
  const folder = defaultPath && (await existingFolder(isFolder ? defaultPath : dirname(defaultPath)));
  // Saving to `/tmp/new/a.pdf` while `/tmp/new` is missing begins in `/tmp` with the name `a.pdf`.
  // A folder dialog begins at the path itself and needs no name.
  const name = defaultPath && !isFolder ? basename(defaultPath) : '';
  const types = filters.flatMap(({ extensions }) => extensions);
  return (await run(owner, fileDialog, { kind, title, folder, name, types })) ?? [];
}

/** macOS dialogs, shown through `osascript`. */
export const macDialogs: Dialogs = {
  open: ({ kind, ...options }) => choose(kind, options),
  save: async (options) => (await choose('save', options))[0] ?? null,
  // `??` keeps an answer of 0, the first button. An undefined `safeButton` disappears from the
  // JSON, so the script falls back to its own default.
  async message({ kind, title, message, detail = '', buttons = ['确定'], safeButton, owner }) {
    return (
      (await run<number>(owner, messageDialog, { kind, title, message, detail, buttons, safeButton })) ??
      safeButton ??
      buttons.length - 1
    );
  },
};
