import { type ComponentType, createElement, useEffect, useState } from 'react';
import type { PageKey } from '../../../contracts/values/pages';
import { LoadingPage } from '../frame/LoadingPage';
import type { ScreenProps } from '../ScreenProps';

export type Screen = ComponentType<ScreenProps>;

/** The row of a page that the navigation names but this client doesn't have. */
export const notIncluded = 'not-included';

export type ScreenRows = { readonly [page in PageKey]?: Screen | typeof notIncluded };

/**
 * A page with a file of its own, fetched when it is first opened. It takes what it needs of what the workbench gives.
 * Not `lazy`: React would keep its fallback for 300 ms, many times as long as the file takes.
 */
export function screen(load: () => Promise<Screen>): Screen {
  let loaded: Screen | undefined;
  return (given) => {
    const [Page, setPage] = useState<Screen>(() => loaded ?? LoadingPage);
    useEffect(() => {
      if (Page !== LoadingPage) return;
      load().then(
        (page) => {
          // Decided once: another component in the same place would lose what the user has entered.
          loaded ??= page;
          setPage(() => loaded ?? page);
        },
        // Thrown while rendering, so that the error boundary shows it.
        (error) =>
          setPage(() => {
            throw error;
          }),
      );
    }, [Page]);
    return createElement(Page, given);
  };
}

/** Like `screen`, for a page whose props need mapping. */
export const screenWith = <Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  props: (given: ScreenProps) => Props,
): Screen =>
  screen(async () => {
    const Page = await load();
    return (given) => createElement(Page, props(given));
  });
