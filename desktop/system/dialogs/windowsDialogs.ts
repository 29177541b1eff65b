/*
 * Shows dialogs by running PowerShell scripts that use Windows Forms. The request travels as JSON
 * in an environment variable, and the answer comes back as lines of UTF-8 text on standard output.
 * File dialogs print one path per line, or nothing when cancelled; the message dialog prints the
 * index of a button. The owner window is blocked until the script has ended.
 */
import { basename, dirname } from 'node:path';
import type { Dialogs, MessageOptions, SaveDialogOptions } from '../../Desktop';
import { runProgram } from '../runProgram';
import { existingFolder } from './existingFolder';
import { withOwnerBlocked } from './withOwnerBlocked';

/** The request comes as data, so that no name or text in it can become a command. */
const beginning = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$request = $env:SHELL_DIALOG | ConvertFrom-Json
$top = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
`;

/**
 * Without a default path, `folder` and `name` are missing from the request, and PowerShell reads
 * them as null. `FileNames` serves single choices too: it then holds one path. The invisible
 * top-most form owns the dialog, so that it doesn't open behind other windows.
 */
const fileDialog = `${beginning}
if ($request.kind -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog
  $dialog.Description = $request.title
  $dialog.SelectedPath = $request.path
} else {
  $type = if ($request.kind -eq 'save') { 'SaveFileDialog' } else { 'OpenFileDialog' }
  $dialog = New-Object Windows.Forms.$type
  $dialog.Title = $request.title
  $dialog.InitialDirectory = $request.folder
  $dialog.FileName = $request.name
  $dialog.Filter = $request.filter
  if ($request.kind -eq 'files') { $dialog.Multiselect = $true }
}
if ($dialog.ShowDialog($top) -eq 'OK') {
  if ($request.kind -eq 'folder') { $dialog.SelectedPath } else { $dialog.FileNames }
}
`;

/** A custom form, because the system message box doesn't take button labels. */
const messageDialog = `${beginning}
$form = New-Object Windows.Forms.Form -Property @{
  Text = $request.title; TopMost = $true; StartPosition = 'CenterScreen'; AutoSize = $true
  AutoSizeMode = 'GrowAndShrink'; FormBorderStyle = 'FixedDialog'; MaximizeBox = $false; MinimizeBox = $false
  Padding = New-Object Windows.Forms.Padding 16
}
$rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{ FlowDirection = 'TopDown'; AutoSize = $true }
$text = New-Object Windows.Forms.Label -Property @{
  Text = $request.text; UseMnemonic = $false; AutoSize = $true; MaximumSize = New-Object Drawing.Size 420, 0
}
$line = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true }
$script:chosen = $request.closed
for ($index = 0; $index -lt $request.buttons.Count; $index++) {
  $button = New-Object Windows.Forms.Button -Property @{ Text = $request.buttons[$index]; Tag = $index; AutoSize = $true }
  $button.Add_Click({ $script:chosen = $this.Tag; $form.Close() })
  $line.Controls.Add($button)
}
$rows.Controls.AddRange(@($text, $line))
$form.Controls.Add($rows)
$form.ActiveControl = $line.Controls[[int]$request.focused]
[void]$form.ShowDialog()
$script:chosen
`;

async function run(owner: SaveDialogOptions['owner'], script: string, request: object): Promise<string[]> {
  // Windows Forms dialogs need a single-threaded apartment, hence `-STA`.
  const options = ['-NoProfile', '-STA', '-ExecutionPolicy', 'Bypass', '-Command', script];
  const { output, errors, code } = await withOwnerBlocked(owner, () =>
    runProgram('powershell.exe', options, {
      environment: { SHELL_DIALOG: JSON.stringify(request) },
      endsWithUs: true,
    }),
  );
  // Cancelling is no failure here: the script ends with code 0 and prints nothing, which gives an
  // empty list. Real errors end it with another code, because the script stops at the first one.
  if (code !== 0) throw new Error(errors.trim() || 'The dialog could not be shown');
  // File names on Windows can't contain line breaks, so each line is a whole path.
  return output.split(/\r?\n/).filter(Boolean);
}

async function choose(kind: string, { title, defaultPath = '', filters = [], owner }: SaveDialogOptions) {
  // Windows wants label and patterns in turn, all parted by `|`: Images with png and jpg, then
  // Text with txt, become `Images|*.png;*.jpg|Text|*.txt`. A `|` inside a label would shift every
  // pair after it, so it becomes a space.
  const patterns = filters.map(({ name, extensions }) => {
    const files = extensions.map((extension) => `*.${extension}`).join(';');
    return `${name.replaceAll('|', ' ')}|${files}`;
  });
  // `C:\work\a.pdf` gives the folder `C:\work` and the name `a.pdf`. The folder dialog reads
  // `path` instead.
  const place = defaultPath ? { folder: dirname(defaultPath), name: basename(defaultPath) } : {};
  // The folder dialog ignores a folder that doesn't exist.
  const path = kind === 'folder' && defaultPath ? await existingFolder(defaultPath) : '';
  return run(owner, fileDialog, { kind, title, path, ...place, filter: patterns.join('|') });
}

/** Windows dialogs, shown through PowerShell. */
export const windowsDialogs: Dialogs = {
  open: ({ kind, ...options }) => choose(kind, options),
  save: async (options) => (await choose('save', options))[0] ?? null,
  async message({ title, message, detail = '', buttons = ['确定'], safeButton, owner }: MessageOptions) {
    const text = detail ? `${message}\n\n${detail}` : message;
    // Focus and closing differ only without a `safeButton`: of three buttons, the first then has
    // the focus, while closing the window answers 2. A `safeButton` of 1 serves for both.
    const request = {
      title,
      text,
      buttons,
      focused: safeButton ?? 0,
      closed: safeButton ?? buttons.length - 1,
    };
    // There is a line to read even if no button was clicked, because the script starts from
    // `closed`. An answer of 0 arrives as the text `0`, which isn't empty and so survives the
    // filter in `run`.
    return Number((await run(owner, messageDialog, request))[0]);
  },
};
