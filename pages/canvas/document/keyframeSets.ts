import type { CanvasNode, CanvasNodePayload, CanvasSetPlace } from '../../../contracts/canvas/CanvasDocument';
import { asArray, asPlainObject } from '../../../contracts/values/records';

/** A card that shares its request with others; its own picture of the result has this index. */
export interface SetCard {
  node: CanvasNode;
  index: number;
}

export type KeyframeSet = readonly SetCard[];

/** The addresses of all pictures of the run that a card's content comes from. */
export const runPictures = (payload: CanvasNodePayload | null): string[] =>
  asArray(asPlainObject(payload?.derivative).images).map((image) => String(asPlainObject(image).url ?? ''));

/** Undefined for a result that the service has written, until its pictures are shared out. */
export function pictureIndex({ current_payload: payload }: CanvasNode): number | undefined {
  const index = asPlainObject(payload?.derivative).image_index;
  return typeof index === 'number' ? index : undefined;
}

function pictureCount({ editor_state: { canvas_derivative_spec: spec } }: CanvasNode): number {
  return spec?.action === 'video_keyframe_grid' ? Math.min(8, Number(spec.params?.max_grid_images) || 1) : 1;
}

/** Earlier versions stored no places. Their cards follow each other in the order in which they were made. */
function guessPlace(node: CanvasNode, last: CanvasSetPlace | undefined): CanvasSetPlace {
  const next = last ? last.index + 1 : 0;
  const wasRun = node.status === 'failed' || runPictures(node.current_payload).length > 0;
  const index = wasRun ? (pictureIndex(node) ?? 0) : next % pictureCount(node);
  return { id: last && index >= next ? last.id : node.id, index };
}

/** The cards of each request for several keyframe pictures. A copy of a card is a set of its own. */
export function keyframeSets(nodes: readonly CanvasNode[]): KeyframeSet[] {
  const sets = new Map<string, SetCard[]>();
  const lastGuesses = new Map<string, CanvasSetPlace>();
  const cards = nodes.filter((node) => pictureCount(node) > 1);
  for (const node of cards.sort((a, b) => a.created_at.localeCompare(b.created_at))) {
    const { canvas_derivative_set: stored, canvas_derivative_spec: spec } = node.editor_state;
    const request = JSON.stringify([spec?.source_node_id, spec?.params]);
    const place = stored ?? guessPlace(node, lastGuesses.get(request));
    if (!stored) lastGuesses.set(request, place);
    const set = sets.get(place.id) ?? [];
    const isCopy = set.some(({ index }) => index === place.index);
    sets.set(isCopy ? node.id : place.id, [...(isCopy ? [] : set), { node, index: place.index }]);
  }
  return [...sets.values()];
}

/** The cards that a run of the node fills, itself among them. */
export function keyframeSetOf(nodes: readonly CanvasNode[], node: CanvasNode): KeyframeSet {
  const isIn = (set: KeyframeSet) => set.some((card) => card.node.id === node.id);
  return (pictureCount(node) > 1 && keyframeSets(nodes).find(isIn)) || [{ node, index: 0 }];
}

/** While one card of a set runs, the others run too: its result fills them. */
export function withRunningSets(nodes: readonly CanvasNode[]): readonly CanvasNode[] {
  const running = keyframeSets(nodes).filter((set) => set.some(({ node }) => node.active_run));
  const idle = new Set(
    running.flatMap((set) => set.map(({ node }) => node)).filter((node) => node.status !== 'running'),
  );
  return idle.size === 0
    ? nodes
    : nodes.map((node) => (idle.has(node) ? { ...node, status: 'running' } : node));
}
