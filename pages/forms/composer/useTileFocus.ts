import { type RefObject, useLayoutEffect, useRef } from 'react';

/**
 * Keeps the focus on a button whose tile moves, and moves it to the next tile when its own is deleted. Call the
 * returned function with the tile's index before the list changes.
 */
export function useTileFocus(
  strip: RefObject<HTMLElement | null>,
  images: readonly unknown[],
): (index: number) => void {
  const pressed = useRef<{ button: Element | null; index: number; images: readonly unknown[] }>(null);
  useLayoutEffect(() => {
    const before = pressed.current;
    if (!before || before.images === images) return;
    pressed.current = null;
    if (!(before.button instanceof HTMLElement) || before.button === document.activeElement) return;
    const tiles = strip.current?.querySelectorAll('[role="group"]') ?? [];
    const next = tiles[Math.min(before.index, tiles.length - 1)] ?? strip.current;
    (before.button.isConnected ? before.button : next?.querySelector('button'))?.focus();
  });
  return (index) => {
    pressed.current = { button: document.activeElement, index, images };
  };
}
