/*
 * Finds an installed browser by listing likely paths for the platform and taking the first that
 * passes `canRun`. The order of the lists is therefore the order of preference, and when no path
 * passes, the caller gets an error instead of an empty result.
 */
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

const linuxNames = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
];
const macNames = ['Chromium', 'Google Chrome', 'Microsoft Edge'];
const windowsPrograms = [
  ['Chromium', 'Application', 'chrome.exe'],
  ['Google', 'Chrome', 'Application', 'chrome.exe'],
  ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
];

function candidates(): string[] {
  const { platform, env: environment } = process;
  if (platform === 'darwin')
    return macNames.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`);
  if (platform === 'win32') {
    // A variable may be unset; its folder is left out below, because `join` throws on undefined.
    const folders = [environment.LOCALAPPDATA, environment.PROGRAMFILES, environment['PROGRAMFILES(X86)']];
    return windowsPrograms.flatMap((program) =>
      folders.filter((folder) => folder !== undefined).map((folder) => join(folder, ...program)),
    );
  }
  // The name outranks the folder: with `/a:/b`, `/b/chromium` is tried before
  // `/a/chromium-browser`.
  const searched = (environment.PATH ?? '/usr/bin').split(delimiter).filter(Boolean);
  return [
    // Debian's `chromium` is a script that spends a fifth of a second before it starts this program.
    '/usr/lib/chromium/chromium',
    ...linuxNames.flatMap((name) => searched.map((folder) => join(folder, name))),
  ];
}

function canRun(path: string): boolean {
  try {
    // On Windows this only tells whether the file exists.
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** The path of the installed browser. */
export function findChromium(): string {
  const found = candidates().find(canRun);
  if (found) return found;
  throw new Error(
    process.platform === 'linux'
      ? '未找到 Chromium 浏览器，请安装后重新打开（Debian：apt-get install chromium）。'
      : '未找到浏览器，请安装 Microsoft Edge 或 Google Chrome 后重新打开。',
  );
}
