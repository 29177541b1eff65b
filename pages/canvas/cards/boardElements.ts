import type { CSSProperties, SyntheticEvent } from 'react';
import type { CanvasBox } from '../../../contracts/canvas/CanvasDocument';

// Props shared by the elements that lie on the board.

/** Places an absolutely positioned element in world units. */
export const boxStyle = ({ x, y, width, height }: CanvasBox): CSSProperties => ({
  left: x,
  top: y,
  width,
  height,
});

/** For controls whose presses must not select, drag or pan. */
export const keepFromBoard = (event: SyntheticEvent): void => event.stopPropagation();

/** A ref for a field that opens in place of a title. */
export function focusAndSelect(input: HTMLInputElement | null): void {
  input?.focus();
  input?.select();
}
