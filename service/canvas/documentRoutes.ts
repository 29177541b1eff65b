/*
 * Serves whole canvases: listing, creating, renaming, copying, deleting, choosing a cover and
 * saving the layout. Saving the layout is the one route here that checks and raises the revision,
 * while the others work on whatever state the canvas has. Replies are assembled from the live
 * canvas, and the points used are summed from its runs on each request instead of being stored.
 */
import type { Route, SignedInCall } from '../http/Call';
import { fields, text, whole } from '../http/read';
import { Refusal } from '../http/refusals';
import { toPoints } from '../state/points';
import { addCanvas, type Canvas, canvasesOf, entryOf, type Fields } from './Canvas';
import { CANVAS_PREFIX, canvasRoute, changeRoute } from './canvasRoute';
import { modelRoutes } from './modelRoutes';
import { finiteNumber, readGeometry } from './placeOnCanvas';

/**
 * The charges are summed first and converted once at the end. A copied canvas starts at zero
 * because it takes over no runs.
 */
const consumedPoints = ({ runs }: Canvas): number =>
  toPoints([...runs.values()].reduce((sum, { task }) => sum + task.charged, 0));

const workspaceOf = (canvas: Canvas) => ({
  id: canvas.id,
  title: canvas.title,
  revision: canvas.revision,
  viewport: canvas.viewport,
  last_selected_node_id: canvas.selectedNodeId,
  cover_node_id: canvas.coverNodeId,
  total_consumed_credits: consumedPoints(canvas),
});

export const documentOf = (canvas: Canvas) => ({
  workspace: workspaceOf(canvas),
  nodes: [...canvas.nodes.values()],
  edges: [...canvas.edges.values()],
});

/** The picture of the chosen cover, or else of the first node that has one. */
function coverUrl({ nodes, coverNodeId }: Canvas): string {
  // The chosen cover goes first and the rest follow in the order they were added. A cover that was
  // deleted or has no picture yet is passed over, so the next node with a picture stands in.
  const candidates = [nodes.get(coverNodeId ?? ''), ...nodes.values()];
  const pictures = candidates.map((node) =>
    node?.type === 'image' ? node.current_payload?.preview_url : node?.current_payload?.thumbnail_url,
  );
  return text(pictures.find(Boolean));
}

function list({ state, account, query }: SignedInCall) {
  // Reversing first matters for ties: the sort is stable, so canvases with the same update time
  // appear with the latest created first. The filter has already made a new array, so the stored
  // order is untouched.
  const own = [...canvasesOf(state).values()].filter(({ owner }) => owner === account).reverse();
  const newest = own.sort((a, b) => b.updatedAt - a.updatedAt).slice(0, whole(query.limit, 30, 1, 200));
  return {
    items: newest.map((canvas) => ({
      id: canvas.id,
      title: canvas.title,
      cover_preview_url: coverUrl(canvas),
      node_count: canvas.nodes.size,
      updated_at: new Date(canvas.updatedAt).toISOString(),
    })),
  };
}

/** Runs stay with the original, so the copy's nodes are idle. */
function duplicate(source: Canvas, { state, account }: SignedInCall) {
  const { viewport, coverNodeId, nodes, edges, groups } = source;
  const copy = addCanvas(state, account, `${source.title} 副本`);
  // Nodes keep their ids, so the copied edges, groups and cover still point to the right ones
  // within the copy. Cloning is needed so that edits to one canvas do not reach the other.
  // Revision, selection, runs and replies stay as addCanvas set them.
  Object.assign(copy, structuredClone({ viewport, coverNodeId, nodes, edges, groups }));
  for (const node of copy.nodes.values())
    if (node.active_run) Object.assign(node, { status: 'idle', active_run: null });
  return { id: copy.id };
}

/**
 * Everything that can refuse runs before the first assignment: all nodes are looked up and their
 * geometry read, then the selection, then the viewport. One bad entry therefore leaves the whole
 * layout as it was.
 */
function saveSnapshot(canvas: Canvas, { body }: SignedInCall) {
  const moves = (Array.isArray(body.nodes) ? body.nodes.map(fields) : []).map(
    (entry) => [entryOf(canvas.nodes, entry.id), readGeometry(entry)] as const,
  );
  const selectedId = body.last_selected_node_id;
  // A null selection clears the stored one, while a missing field leaves it alone.
  const selected = selectedId ? entryOf(canvas.nodes, selectedId).id : null;
  if (body.viewport) canvas.viewport = readViewport(fields(body.viewport));
  if (selectedId !== undefined) canvas.selectedNodeId = selected;
  for (const [node, geometry] of moves) Object.assign(node, geometry);
  // The revision is raised after this handler returns, so the reply names the coming value: at
  // revision 7 it says 8.
  return { revision: canvas.revision + 1 };
}

function readViewport({ x, y, zoom }: Fields) {
  const viewport = { x: finiteNumber(x), y: finiteNumber(y), zoom: finiteNumber(zoom) };
  // Both ends are allowed, so 0.1 and 3 pass and 3.01 is refused.
  if (viewport.zoom < 0.1 || viewport.zoom > 3) throw new Refusal('badRequest', `zoom ${zoom}`);
  return viewport;
}

export const documentRoutes: Route[] = [
  { method: 'GET', path: CANVAS_PREFIX, form: 'wrappable', handle: list },
  {
    method: 'POST',
    path: CANVAS_PREFIX,
    form: 'wrappable',
    handle({ state, account, body }) {
      const { id, title } = addCanvas(state, account, text(body.title, '未命名画布'));
      return { id, title };
    },
  },
  { method: 'GET', path: `${CANVAS_PREFIX}/model-routes`, form: 'wrappable', handle: modelRoutes },
  canvasRoute('GET', '', documentOf),
  canvasRoute('PATCH', '', (canvas, { body, state }) => {
    // A missing title keeps the current one. Renaming leaves the revision alone, so it does not
    // make another window's pending change stale.
    canvas.title = text(body.title, canvas.title);
    canvas.updatedAt = state.clock.now();
    return workspaceOf(canvas);
  }),
  canvasRoute('DELETE', '', (canvas, { state }) => ({ success: canvasesOf(state).delete(canvas.id) })),
  canvasRoute('POST', '/duplicate', duplicate),
  canvasRoute('POST', '/cover', (canvas, { body }) => {
    // The lookup refuses an id that is not on this canvas before the cover changes.
    canvas.coverNodeId = entryOf(canvas.nodes, body.node_id).id;
    return workspaceOf(canvas);
  }),
  canvasRoute('GET', '/credit-usage', (canvas) => ({ total_consumed_credits: consumedPoints(canvas) })),
  changeRoute('PATCH', '/snapshot', saveSnapshot),
];
