import type { PageSetup } from '../calls/messages';
import { disableBrowserKeys } from './disableBrowserDefaults';

/** Put in front of this script by the shell (`desktop/windows/pageScript.ts`). */
declare const setup: Pick<PageSetup, 'developerTools'>;

// All that runs in a window that shows a result.
disableBrowserKeys(setup);
// The browser's own menu lets the user save the picture. A key must not open it: it leads to the developer tools.
addEventListener('contextmenu', (event) => {
  if (event.button !== 2) event.preventDefault();
});
