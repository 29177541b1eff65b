/*
 * Lays eight fixed strips over the window's edges and corners, in a closed shadow root that keeps
 * them apart from the page's styles and scripts. Dragging one sends the shell its direction, the
 * window's bounds at the press and the distance pulled since.
 */
import type { Grip } from '../calls/messages';
import type { Line } from './openHostChannel';

const thickness = 4;
const cornerLength = 12;

const grips: (Grip & { cursor: string })[] = [
  { x: 0, y: -1, cursor: 'ns-resize' },
  { x: 0, y: 1, cursor: 'ns-resize' },
  { x: -1, y: 0, cursor: 'ew-resize' },
  { x: 1, y: 0, cursor: 'ew-resize' },
  // The corners lie above the edges.
  { x: -1, y: -1, cursor: 'nwse-resize' },
  { x: 1, y: 1, cursor: 'nwse-resize' },
  { x: 1, y: -1, cursor: 'nesw-resize' },
  { x: -1, y: 1, cursor: 'nesw-resize' },
];

/** Lets the user resize a frameless window by thin strips along its edges. */
export function resizeWindow(line: Line): void {
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'closed' });
  for (const { cursor, ...grip } of grips) {
    const strip = document.createElement('div');
    Object.assign(strip.style, { position: 'fixed', zIndex: 2147483647, cursor, ...place(grip) });
    strip.onpointerdown = (press) => {
      if (press.button !== 0) return;
      // Without capture, moves would stop arriving once the pointer left the narrow strip.
      strip.setPointerCapture(press.pointerId);
      // The bounds are read once per drag and the pull is always the total: pressed at 500 and now
      // at 530 gives 30, however many messages came between.
      const { screenX: x, screenY: y, outerWidth: width, outerHeight: height } = globalThis;
      strip.onpointermove = (event) => {
        const pulled = { x: event.screenX - press.screenX, y: event.screenY - press.screenY };
        line.tell({ kind: 'resize', grip, from: { x, y, width, height }, pulled });
      };
    };
    // Capture also ends when the pointer is cancelled, so the drag stops then too.
    strip.onlostpointercapture = () => {
      strip.onpointermove = null;
    };
    root.append(strip);
  }
  document.documentElement.append(host);
}

/**
 * For x 1 and y -1 this gives a 12px square at the top right; for x 0 and y -1, a 4px strip across
 * the top.
 */
function place({ x, y }: Grip): Record<string, string> {
  const size = `${x !== 0 && y !== 0 ? cornerLength : thickness}px`;
  return {
    ...(x === 0 ? { left: '0', right: '0' } : { width: size, [x < 0 ? 'left' : 'right']: '0' }),
    ...(y === 0 ? { top: '0', bottom: '0' } : { height: size, [y < 0 ? 'top' : 'bottom']: '0' }),
  };
}
