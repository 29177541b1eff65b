import type { Rectangle } from '../../../desktop/Desktop';
import { type WindowMode, windowLayouts } from './windowLayouts';

export interface WindowLayout {
  bounds: Rectangle;
  minWidth: number;
  minHeight: number;
}

/** The work area less a margin, so that no edge of the window touches the menu bar or the dock. */
export function macSafeWorkArea(workArea: Rectangle): Rectangle {
  const width = Math.max(1, Math.floor(workArea.width));
  const height = Math.max(1, Math.floor(workArea.height));
  const insetX = Math.min(12, Math.floor((width - 1) / 2));
  const insetY = Math.min(12, Math.floor((height - 1) / 2));
  return {
    x: workArea.x + insetX,
    y: workArea.y + insetY,
    width: width - 2 * insetX,
    height: height - 2 * insetY,
  };
}

/** The mode's preferred size, centred and as far as it fits. */
export function macWindowLayout(mode: WindowMode, workArea: Rectangle): WindowLayout {
  const { size, minimum } = windowLayouts.darwin[mode];
  const safe = macSafeWorkArea(workArea);
  const width = Math.min(size.width, safe.width);
  const height = Math.min(size.height, safe.height);
  return {
    bounds: {
      x: safe.x + Math.floor((safe.width - width) / 2),
      y: safe.y + Math.floor((safe.height - height) / 2),
      width,
      height,
    },
    minWidth: Math.min(minimum.width, safe.width),
    minHeight: Math.min(minimum.height, safe.height),
  };
}

/** Moves and shrinks a window, and its minimum with it, until it lies in the safe work area. */
export function clampMacWindowToWorkArea(current: WindowLayout, workArea: Rectangle): WindowLayout {
  const safe = macSafeWorkArea(workArea);
  const width = Math.min(current.bounds.width, safe.width);
  const height = Math.min(current.bounds.height, safe.height);
  return {
    bounds: {
      x: Math.max(safe.x, Math.min(current.bounds.x, safe.x + safe.width - width)),
      y: Math.max(safe.y, Math.min(current.bounds.y, safe.y + safe.height - height)),
      width,
      height,
    },
    minWidth: Math.min(current.minWidth, width),
    minHeight: Math.min(current.minHeight, height),
  };
}
