import { createStore } from 'zustand/vanilla';
import type {
  CanvasBox,
  CanvasPoint,
  CanvasSize,
  CanvasViewport,
} from '../../../contracts/canvas/CanvasDocument';
import { surroundings } from '../../base/surroundings';
import {
  boundingBox,
  boxContains,
  boxesOverlap,
  centerOf,
  fitViewport,
  nodeBoxOf,
  titleBoxOf,
  visibleArea,
  ZOOM_STEP,
  zoomAround,
} from '../geometry/boardGeometry';
import { nextRegion, type Region } from '../geometry/scene';
import type { CanvasDocumentStore } from '../store/createCanvasDocument';

interface BoardViewState {
  /** 0 × 0 until the board is measured. */
  size: CanvasSize;
  /** During a pan, and briefly after each wheel step. */
  moving: boolean;
  region: Region;
}

const UNMEASURED_SIZE = { width: 1200, height: 800 };
const WHEEL_REST_MS = 140;
/** With the margin, enough for the top bar and the toolbar of the highest card. */
const TOOLBAR_ROOM = 40;
/** The same for the instruction at the bottom. */
const COMPOSER_ROOM = 30;

/** The view onto the board. The viewport itself is part of the document, which saves it. */
export function createBoardView(document: CanvasDocumentStore) {
  const viewport = () => document.getState().viewport;
  const store = createStore<BoardViewState>(() => ({
    size: { width: 0, height: 0 },
    moving: false,
    region: nextRegion(null, viewport(), UNMEASURED_SIZE, false),
  }));
  let panning = false;
  let cancelWheelRest: (() => void) | null = null;
  let firstViewChecked = false;

  const isMeasured = () => store.getState().size.width > 0;
  const stage = () => (isMeasured() ? store.getState().size : UNMEASURED_SIZE);
  const boxes = () => document.getState().nodes.map(nodeBoxOf);
  const setViewport = (next: CanvasViewport) => document.applyLayout({ viewport: next });
  const fitView = () => {
    const withTitles = boxes().flatMap((box) => [box, titleBoxOf(box)]);
    const { width, height } = stage();
    const room = { width, height: height - COMPOSER_ROOM };
    setViewport(fitViewport(withTitles, room, undefined, TOOLBAR_ROOM));
  };

  /** Centres a world point. */
  function panTo({ x, y }: CanvasPoint) {
    const [{ width, height }, { zoom }] = [stage(), viewport()];
    setViewport({ x: width / 2 - x * zoom, y: height / 2 - y * zoom, zoom });
  }

  function updateRegion() {
    const before = store.getState();
    const moving = panning || cancelWheelRest !== null;
    const region = nextRegion(before.region, viewport(), stage(), moving);
    if (region !== before.region || moving !== before.moving) store.setState({ region, moving });
  }

  /** A stored view that shows none of the canvas would look like an empty board. */
  function checkFirstView() {
    const bounds = boundingBox(boxes());
    if (!bounds) return;
    firstViewChecked = true;
    if (isMeasured() && !boxesOverlap(bounds, visibleArea(viewport(), stage()))) fitView();
  }

  document.subscribe((state, before) => {
    if (state.viewport !== before.viewport) updateRegion();
    if (state.workspace !== before.workspace && !firstViewChecked) checkFirstView();
  });

  return {
    getState: store.getState,
    subscribe: store.subscribe,
    viewport,
    /** The next load is the first of this visit. */
    open() {
      firstViewChecked = false;
    },
    setViewport,
    fitView,
    visibleArea: () => visibleArea(viewport(), stage()),
    reset: () => setViewport({ x: 0, y: 0, zoom: 1 }),

    setSize(size: CanvasSize) {
      store.setState({ size });
      updateRegion();
    },

    setPanning(value: boolean) {
      panning = value;
      updateRegion();
    },

    zoomAroundCenter(factor: number) {
      const { width, height } = stage();
      setViewport(zoomAround(viewport(), { x: width / 2, y: height / 2 }, factor));
    },

    zoomByWheel(anchor: CanvasPoint, deltaY: number) {
      cancelWheelRest?.();
      cancelWheelRest = surroundings.after(WHEEL_REST_MS, () => {
        cancelWheelRest = null;
        updateRegion();
      });
      setViewport(zoomAround(viewport(), anchor, deltaY < 0 ? ZOOM_STEP : 1 / ZOOM_STEP));
    },

    panTo,

    /** Centres a box whose centre is out of sight. */
    reveal(box: CanvasBox) {
      const center = centerOf(box);
      if (!boxContains(visibleArea(viewport(), stage()), center)) panTo(center);
    },
  };
}

export type BoardView = ReturnType<typeof createBoardView>;
