import type { PageSetup } from '../calls/messages';
import script from '../page/main?page-script';
import viewer from '../page/viewer?page-script';

const withSetup = (setup: object, script: string): string =>
  `(() => { const setup = ${JSON.stringify(setup)}; ${script} })();`;

/** What runs in every document before its own first script. */
export const pageScript = (setup: PageSetup): string => withSetup(setup, script);

/** The same for the windows in which pages show results. */
export const viewerScript = (setup: Pick<PageSetup, 'developerTools'>): string => withSetup(setup, viewer);
