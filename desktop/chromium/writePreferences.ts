import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

type Preferences = { [name: string]: boolean | Preferences };

/** Preferences that turn off the browser's own prompts and decorations. */
const preferences: Preferences = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  // Use the window manager's frame, which can be removed, instead of one that the browser draws.
  browser: { custom_chrome_frame: false },
  credentials_enable_service: false,
  // Ask where to save each download.
  download: { prompt_for_download: true },
  profile: { password_manager_enabled: false },
  translate: { enabled: false },
};

/** Merges the preferences into a profile that no browser has open. */
export function writePreferences(profile: string): void {
  const folder = join(profile, 'Default');
  const path = join(folder, 'Preferences');
  const present = readPreferences(path);
  const wanted = merged(present, preferences);
  if (JSON.stringify(wanted) === JSON.stringify(present)) return;
  mkdirSync(folder, { recursive: true });
  writeFileSync(path, JSON.stringify(wanted));
}

/** None in a new profile, or in one whose settings were lost: the browser fills in the rest. */
function readPreferences(path: string): Preferences {
  // Fails while another program has the file locked. It must not be taken for lost then.
  const text = existsSync(path) ? readFileSync(path, 'utf8') : '';
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}

function merged(present: Preferences, wanted: Preferences): Preferences {
  const result = { ...present };
  for (const [name, value] of Object.entries(wanted)) {
    const old = result[name];
    result[name] = typeof value === 'object' ? merged(typeof old === 'object' ? old : {}, value) : value;
  }
  return result;
}
