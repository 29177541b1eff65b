import { useEffect } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { RootStore } from '../RootStore';
import { developmentScreens } from '../screens/developmentScreens';

/** In a client that is not packaged, publishes `openDevelopmentPage` and opens the page that the start named. */
export function useDevelopmentPages(root: RootStore): void {
  useEffect(() => {
    if (typeof orvanta.developmentPage !== 'string') return;
    const openDevelopmentPage = (name: string, businessMode: BusinessMode = 'domestic') => {
      const page = developmentScreens[name]?.page;
      if (page) root.showPlace({ page, businessMode, developmentPage: name });
      else
        console.error(`No development page "${name}". Known: ${Object.keys(developmentScreens).join(', ')}`);
    };
    Object.assign(globalThis, { openDevelopmentPage });
    if (orvanta.developmentPage) openDevelopmentPage(orvanta.developmentPage);
  }, [root]);
}
