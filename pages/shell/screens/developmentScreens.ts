import type { PageKey } from '../../../contracts/values/pages';
import type { Screen } from './screen';

interface DevelopmentScreen {
  /** Gives the screen its title and its `page` property. */
  page: PageKey;
  /** Use React's `lazy`, not `screen`: a packaged client must not fetch it ahead. */
  Screen: Screen;
}

/** Pages that no navigation leads to, by the name that `openDevelopmentPage` takes. Keep sorted. */
export const developmentScreens: Readonly<Record<string, DevelopmentScreen>> = {};
