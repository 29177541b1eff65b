import {
  type MouseEvent as ReactMouseEvent,
  type PointerEvent as ReactPointerEvent,
  type RefObject,
  useEffect,
  useRef,
} from 'react';
import type { CanvasNode, CanvasPoint } from '../../../contracts/canvas/CanvasDocument';
import { isMeantForGoneButton } from '../../base/pressSeries';
import { useEditor } from '../editor/useEditor';
import { type PortSide, screenToWorld } from '../geometry/boardGeometry';
import { topNodeAt } from '../geometry/scene';
import type { ResizeHandle } from '../layout/nodeSizing';

/** A captured pointer sends its click to the board, so capture waits until the press has become a drag. */
const CAPTURE_DISTANCE = 3;

/**
 * Turns pointer and wheel events on the board into gestures. Cards, grips and ports are recognised by their data
 * attributes; cards drawn as shapes have no element and are found by position.
 */
export function useBoardInput(boardRef: RefObject<HTMLElement | null>, shapes: readonly CanvasNode[] | null) {
  const { document, state, selection, gestures, view } = useEditor();
  // Measured at each press: reading it on every move would force a layout in each frame.
  const press = useRef({ boardCorner: { x: 0, y: 0 }, pointer: { x: 0, y: 0 } });

  useEffect(() => {
    const board = boardRef.current;
    if (!board) return;
    const listening = new AbortController();
    const { signal } = listening;

    const onMove = (event: PointerEvent) => {
      if (!gestures.isActive()) return;
      const { boardCorner, pointer: start } = press.current;
      const pointer = relativeTo(boardCorner, event);
      const isDrag = Math.hypot(pointer.x - start.x, pointer.y - start.y) > CAPTURE_DISTANCE;
      if (isDrag && !board.hasPointerCapture(event.pointerId)) board.setPointerCapture(event.pointerId);
      gestures.move(pointer);
    };
    const onUp = (event: PointerEvent) => {
      if (event.target instanceof Node && board.contains(event.target)) {
        gestures.release(relativeTo(press.current.boardCorner, event));
      } else gestures.cancel();
    };
    const onWheel = (event: WheelEvent) => {
      if (scrollsText(event.target)) return;
      event.preventDefault();
      view.zoomByWheel(relativeTo(board.getBoundingClientRect(), event), event.deltaY);
    };

    window.addEventListener('pointermove', onMove, { signal });
    window.addEventListener('pointerup', onUp, { signal });
    window.addEventListener('pointercancel', gestures.cancel, { signal });
    window.addEventListener('blur', gestures.cancel, { signal });
    board.addEventListener('wheel', onWheel, { signal, passive: false });
    return () => listening.abort();
  }, [boardRef, gestures, view]);

  function locate(event: ReactMouseEvent) {
    const boardCorner = event.currentTarget.getBoundingClientRect();
    const pointer = relativeTo(boardCorner, event);
    const target = event.target as Element;
    const nodeId = target.closest<HTMLElement>('[data-node-id]')?.dataset.nodeId;
    const card = nodeId ? document.findNode(nodeId) : undefined;
    const shape = shapes ? topNodeAt(shapes, screenToWorld(pointer, view.viewport())) : undefined;
    return { boardCorner, pointer, target, card, shape };
  }

  function handleNodePointerDown(
    event: ReactPointerEvent,
    node: CanvasNode,
    target: Element,
    pointer: CanvasPoint,
  ) {
    const { port, grip } = target.closest<HTMLElement>('[data-port], [data-grip]')?.dataset ?? {};
    // The context menu acts on this card alone.
    if (event.button !== 0) return selection.selectNode(node.id);
    if (port) return gestures.startConnection(node, port as PortSide);
    if (grip) return gestures.startNodeResize(node, grip as ResizeHandle, pointer);
    if (event.shiftKey || event.ctrlKey || event.metaKey) return selection.toggleNode(node.id);
    selection.selectNode(node.id);
    if (!target.closest('input, button, video')) gestures.startDrag(node, pointer);
  }

  function handleBoardPointerDown(event: ReactPointerEvent) {
    const { boardCorner, pointer, target, card, shape } = locate(event);
    press.current = { boardCorner, pointer };
    const pans = event.button === 1 || event.altKey || state.getState().tool === 'pan';
    // Shapes cover most of a crowded board, so a pan may start on them.
    const node = card ?? (pans ? undefined : shape);
    if (node) return handleNodePointerDown(event, node, target, pointer);
    if (event.button > 1) return;
    selection.clear();
    // A control that was removed while it had the focus has sent no blur event.
    state.setState({ insertMenu: null, focusedNodeId: null });
    if (!pans) return gestures.startMarquee(pointer);
    event.preventDefault();
    gestures.startPan(pointer);
  }

  function onContextMenu(event: ReactMouseEvent) {
    const { pointer, card, shape } = locate(event);
    const node = card ?? shape;
    event.preventDefault();
    if (node) state.setState({ contextMenu: { nodeId: node.id, screen: pointer } });
  }

  /** The prompt on an empty board asks for it. */
  function onDoubleClick() {
    if (document.getState().nodes.length === 0) state.setState({ insertMenu: 'rail' });
  }

  /** The second click of a double click on a tool neither selects nor focuses, plays or renames what was behind it. */
  function ignoreStray(event: ReactMouseEvent) {
    const isByKey = event.type === 'click' && event.detail === 0;
    if (isByKey || !isMeantForGoneButton(event.currentTarget)) return;
    // A copy or a new card may lie there, and be dragged at once.
    const { card } = locate(event);
    if (card && card.id === document.getState().selectedId) return;
    event.stopPropagation();
    event.preventDefault();
  }

  return {
    onPointerDownCapture: ignoreStray,
    onClickCapture: ignoreStray,
    onDoubleClickCapture: ignoreStray,
    onPointerDown: handleBoardPointerDown,
    onContextMenu,
    onDoubleClick,
  };
}

const relativeTo = (corner: CanvasPoint, event: { clientX: number; clientY: number }): CanvasPoint => ({
  x: event.clientX - corner.x,
  y: event.clientY - corner.y,
});

/** The wheel scrolls a long text while it is being edited. */
const scrollsText = (target: EventTarget | null): boolean =>
  target instanceof HTMLTextAreaElement &&
  target.matches(':focus') &&
  target.scrollHeight > target.clientHeight;
