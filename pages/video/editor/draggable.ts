import type { KeyboardEvent, MouseEvent, PointerEvent } from 'react';
import type { CanvasPoint } from '../../../contracts/canvas/CanvasDocument';

const KEY_STEP = 8;
const KEY_TRAVEL: Record<string, CanvasPoint> = {
  ArrowLeft: { x: -KEY_STEP, y: 0 },
  ArrowRight: { x: KEY_STEP, y: 0 },
  ArrowUp: { x: 0, y: -KEY_STEP },
  ArrowDown: { x: 0, y: KEY_STEP },
};

/**
 * Props that make a button a grip for the pointer and the arrow keys. A drag keeps the `move` of the render in which
 * it began, so `move` sees the values at its start and the whole travel since.
 */
export function draggable(move: (travel: CanvasPoint, clientX: number) => void, threshold = 0) {
  return {
    'data-draggable': true,
    // The arrow keys go on moving the playhead after a drag.
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
    onPointerDown({ currentTarget: grip, button, pointerId, clientX, clientY }: PointerEvent<HTMLElement>) {
      if (button !== 0) return;
      let hasStarted = false;
      const follow = (event: globalThis.PointerEvent) => {
        const travel = { x: event.clientX - clientX, y: event.clientY - clientY };
        hasStarted ||= Math.hypot(travel.x, travel.y) > threshold;
        if (hasStarted) move(travel, event.clientX);
      };
      grip.setPointerCapture(pointerId);
      grip.addEventListener('pointermove', follow);
      grip.addEventListener('lostpointercapture', () => grip.removeEventListener('pointermove', follow), {
        once: true,
      });
    },
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      const travel = KEY_TRAVEL[event.key];
      if (!travel) return;
      event.preventDefault();
      const { left, width } = event.currentTarget.getBoundingClientRect();
      move(travel, left + width / 2 + travel.x);
    },
  };
}
