import { type ComponentType, createElement, lazy, useState } from 'react';
import type { PageKey } from '../../../contracts/values/pages';
import type { ScreenProps } from '../ScreenProps';

export type Screen = ComponentType<ScreenProps>;

/** The row of a page that the navigation names but this client doesn't have. */
export const notIncluded = 'not-included';

export type ScreenRows = { readonly [page in PageKey]?: Screen | typeof notIncluded };

const fetches: (() => Promise<void>)[] = [];

/** Fetches every page before it is asked for, one after the other. */
export async function fetchScreens(): Promise<void> {
  for (const fetch of fetches) await fetch();
}

/** A lazily loaded page, which picks the props that it needs. */
export function screen(load: () => Promise<Screen>): Screen {
  let there: Screen | undefined;
  const awaited = lazy(async () => ({ default: await load() }));
  fetches.push(async () => {
    there ??= await load();
  });
  return (given) => {
    // Decided once: another component in the same place would lose what the user has entered.
    const [Page] = useState(() => there ?? awaited);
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
