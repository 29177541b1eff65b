/*
 * Starts the page's side of the connection to the shell. The host channel is opened first, since
 * that removes the shell's function from the globals, and the resulting line is passed to the
 * parts that send messages. The bridge object, menus and shortcuts depend on the document's
 * origin, while title and window handling depend on its being the top one.
 */
import type { PageSetup } from '../calls/messages';
import { copyStorage } from './copyStorage';
import { disableBrowserGestures, disableBrowserKeys } from './disableBrowserDefaults';
import { editMenu } from './editMenu';
import { keepTitle } from './keepTitle';
import { moveWindow } from './moveWindow';
import { openHostChannel } from './openHostChannel';
import { openWindows } from './openWindows';
import { PageMenu } from './PageMenu';
import { publishObject } from './publishObject';
import { reportKeys } from './reportKeys';
import { reportWindow } from './reportWindow';
import { resizeWindow } from './resizeWindow';

/** Put in front of this script by the shell (`desktop/windows/pageScript.ts`). */
declare const setup: PageSetup;

const line = openHostChannel(setup);
disableBrowserKeys(setup);
// Documents of other origins get no access to the host.
if (origin === setup.origin) {
  const menu = new PageMenu();
  copyStorage(setup, line);
  publishObject(setup, line, menu);
  editMenu(setup, menu, line);
  reportKeys(setup, line);
  openWindows(setup, line);
}
disableBrowserGestures();

if (window === top) {
  keepTitle(setup.title);
  reportWindow(line);
  if (setup.frameless) {
    moveWindow(line);
    // The strips are appended to the root element, so wait until the document is parsed.
    addEventListener('DOMContentLoaded', () => resizeWindow(line), { once: true });
  }
}
