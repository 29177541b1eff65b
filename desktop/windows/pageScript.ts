import type { PageSetup } from '../calls/messages';
import script from '../page/main?page-script';

/** What runs in every document before its own first script. */
export function pageScript(setup: PageSetup): string {
  return `(() => { const setup = ${JSON.stringify(setup)}; ${script} })();`;
}
