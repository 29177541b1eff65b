import { createStore } from 'zustand/vanilla';
import type { CanvasBox, CanvasNode, CanvasPoint } from '../../../contracts/canvas/CanvasDocument';
import { NEW_NODE_SIZE } from '../document/canvasNodes';
import { placesBeside } from '../document/placesBeside';
import {
  boxBetween,
  boxContains,
  boxesOverlap,
  nearestPort,
  nodeBoxOf,
  type PortSide,
  portPoint,
  screenToWorld,
  worldToScreen,
} from '../geometry/boardGeometry';
import type { EdgeEnds } from '../geometry/edgeGeometry';
import { type ResizeHandle, resizeFreely, resizeKeepingAspect } from '../layout/nodeSizing';
import type { CanvasDocumentStore } from '../store/createCanvasDocument';
import type { MediaFit } from '../store/createMediaFit';
import type { BoardView } from './createBoardView';
import type { History } from './createHistory';
import type { Selection } from './createSelection';
import type { EditorStateStore } from './editorState';

interface GestureContext {
  document: CanvasDocumentStore;
  state: EditorStateStore;
  selection: Selection;
  history: History;
  view: BoardView;
  mediaFit: MediaFit;
}

/** The box of the card being moved or resized. The document receives it on release. */
export interface LiveBox {
  nodeId: string;
  box: CanvasBox;
}

interface GestureState {
  live: LiveBox | null;
  marquee: CanvasBox | null;
  connection: EdgeEnds | null;
  linkTargetId: string | null;
}

/** Pointer positions are in pixels from the board's top-left corner. */
interface Gesture {
  move(pointer: CanvasPoint): void;
  /** Without a pointer, the gesture was interrupted. */
  end(pointer?: CanvasPoint): void;
}

const IDLE: GestureState = { live: null, marquee: null, connection: null, linkTargetId: null };
const LINK_SNAP_DISTANCE = 60;
const MIN_MARQUEE = 4;
const PORT_MENU_GAP = 156;

/** The pointer gestures of the board, one at a time. A step changes only this small store, never the node list. */
export function createGestures({ document, state, selection, history, view, mediaFit }: GestureContext) {
  const store = createStore<GestureState>(() => IDLE);
  const toWorld = (pointer: CanvasPoint) => screenToWorld(pointer, view.viewport());
  let current: Gesture | null = null;

  function end(pointer?: CanvasPoint) {
    const gesture = current;
    if (!gesture) return;
    current = null;
    gesture.end(pointer);
    store.setState(IDLE);
  }

  function begin(gesture: Gesture) {
    end();
    current = gesture;
  }

  function reshape(node: CanvasNode, pointer: CanvasPoint, boxFor: (dx: number, dy: number) => CanvasBox) {
    const start = toWorld(pointer);
    let moved = false;
    begin({
      move(next) {
        const { x, y } = toWorld(next);
        const [dx, dy] = [x - start.x, y - start.y];
        if (!moved && Math.abs(dx) <= 1 && Math.abs(dy) <= 1) return;
        // A click is no step of the history.
        if (!moved) history.recordHistory();
        moved = true;
        store.setState({ live: { nodeId: document.resolveId(node.id), box: boxFor(dx, dy) } });
      },
      end() {
        const { live } = store.getState();
        const latest = document.findNode(document.resolveId(node.id));
        if (live && latest) {
          const { x, y, width, height } = live.box;
          document.applyLayout({ nodes: [{ ...latest, position: { x, y }, size: { width, height } }] });
        }
        mediaFit.release();
        if (moved) void document.flushLayout();
      },
    });
    mediaFit.hold(node.id);
  }

  /** Connects to the node under the pointer; elsewhere, asks which node to create there. */
  function dropConnection(sourceNodeId: string, start: CanvasPoint, screen: CanvasPoint) {
    const end = toWorld(screen);
    const target = document
      .getState()
      .nodes.find((node) => node.id !== sourceNodeId && boxContains(nodeBoxOf(node), end));
    if (target) void history.connect(sourceNodeId, target.id);
    else {
      const position = { x: end.x, y: end.y - NEW_NODE_SIZE.height / 2 };
      state.setState({ insertMenu: { sourceNodeId, connection: { start, end }, position, screen } });
    }
  }

  return {
    getState: store.getState,
    subscribe: store.subscribe,
    isActive: () => current !== null,
    move: (pointer: CanvasPoint) => current?.move(pointer),
    release: (pointer: CanvasPoint) => end(pointer),
    cancel: () => end(),

    /** For the keyboard: asks what to connect the port with. */
    openPortMenu(node: CanvasNode, side: PortSide) {
      const { nodes } = document.getState();
      const [position = node.position] = placesBeside(node, PORT_MENU_GAP, 1, nodes, side);
      const newBox = { ...position, ...NEW_NODE_SIZE };
      const end = portPoint(newBox, side === 'left' ? 'right' : 'left');
      const connection = { start: portPoint(nodeBoxOf(node), side), end };
      const screen = worldToScreen(end, view.viewport());
      state.setState({
        insertMenu: { sourceNodeId: node.id, connection, position, screen, port: side },
      });
    },

    startPan(pointer: CanvasPoint) {
      let last = pointer;
      begin({
        move(next) {
          const { x, y, zoom } = view.viewport();
          view.setViewport({ x: x + next.x - last.x, y: y + next.y - last.y, zoom });
          last = next;
        },
        end: () => view.setPanning(false),
      });
      view.setPanning(true);
    },

    startMarquee(pointer: CanvasPoint) {
      const start = toWorld(pointer);
      begin({
        move: (next) => store.setState({ marquee: boxBetween(start, toWorld(next)) }),
        end(last) {
          const box = last && boxBetween(start, toWorld(last));
          if (!box || (box.width <= MIN_MARQUEE && box.height <= MIN_MARQUEE)) return;
          const caught = document.getState().nodes.filter((node) => boxesOverlap(nodeBoxOf(node), box));
          selection.selectMany(caught.map(({ id }) => id));
        },
      });
    },

    startDrag(node: CanvasNode, pointer: CanvasPoint) {
      const box = nodeBoxOf(node);
      reshape(node, pointer, (dx, dy) => ({ ...box, x: Math.round(box.x + dx), y: Math.round(box.y + dy) }));
    },

    startNodeResize(node: CanvasNode, handle: ResizeHandle, pointer: CanvasPoint) {
      const resize = mediaFit.isFitted(node) ? resizeKeepingAspect : resizeFreely;
      reshape(node, pointer, (dx, dy) => resize(nodeBoxOf(node), handle, dx, dy));
    },

    startConnection(node: CanvasNode, side: PortSide) {
      const start = portPoint(nodeBoxOf(node), side);
      const candidates = document.getState().nodes.map((each) => ({ id: each.id, box: nodeBoxOf(each) }));
      begin({
        move(next) {
          const end = toWorld(next);
          const hit = nearestPort(end, candidates, { excludeId: node.id, maxDistance: LINK_SNAP_DISTANCE });
          store.setState({ connection: { start, end }, linkTargetId: hit?.id ?? null });
        },
        end: (last) => last && dropConnection(node.id, start, last),
      });
    },
  };
}
