import type { MouseEvent } from 'react';

/** Ignores the second click of a double click, which would hit what the first has put under the pointer. */
export const onFirstClick =
  (press: (event: MouseEvent) => unknown) =>
  (event: MouseEvent): void => {
    if (event.detail <= 1) press(event);
  };
