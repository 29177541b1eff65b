import type { CanvasNode, CanvasPoint } from '../../../contracts/canvas/CanvasDocument';
import type { Editor } from '../editor/createEditor';

const DIRECTIONS = new Map<string, CanvasPoint>([
  ['ArrowLeft', { x: -1, y: 0 }],
  ['ArrowRight', { x: 1, y: 0 }],
  ['ArrowUp', { x: 0, y: -1 }],
  ['ArrowDown', { x: 0, y: 1 }],
]);
const STEP = 10;
const LONG_STEP = 100;

/** Moves a card by an arrow key, further with Shift. A key that is held down is one step of the history. */
export function moveByArrowKey(
  { document, history, gestures, view }: Editor,
  node: CanvasNode,
  event: Pick<KeyboardEvent, 'key' | 'shiftKey' | 'repeat' | 'preventDefault'>,
): void {
  const direction = DIRECTIONS.get(event.key);
  if (!direction || gestures.isActive()) return;
  event.preventDefault();
  if (!event.repeat) history.recordHistory();
  const distance = event.shiftKey ? LONG_STEP : STEP;
  const position = {
    x: node.position.x + direction.x * distance,
    y: node.position.y + direction.y * distance,
  };
  document.applyLayout({ nodes: [{ ...node, position }] });
  view.reveal({ ...position, ...node.size });
}
