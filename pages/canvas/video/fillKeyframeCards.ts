import type { CanvasNode, CanvasNodePayload, CanvasRun } from '../../../contracts/canvas/CanvasDocument';
import { createLimiter } from '../../../contracts/values/createLimiter';
import { asPlainObject } from '../../../contracts/values/records';
import { nodeDownloadUrl } from '../document/canvasNodes';
import type { CanvasDocumentStore } from '../document/createCanvasDocument';

const GRID_PARAMS = ['split_strategy', 'max_keyframes', 'max_grid_images', 'include_timestamps'];

/** Equal for keyframe cards with the same request; empty for any other node. */
function gridRequest({ editor_state: { canvas_derivative_spec: spec } }: CanvasNode): string {
  if (spec?.action !== 'video_keyframe_grid') return '';
  return JSON.stringify([spec.source_node_id, GRID_PARAMS.map((name) => spec.params?.[name])]);
}

/** The indexes of the pictures after the first that a card's request asks for. */
function furtherIndexes({ editor_state: { canvas_derivative_spec: spec } }: CanvasNode): number[] {
  const count = Math.min(8, Number(spec?.params?.max_grid_images) || 1);
  return Array.from({ length: count - 1 }, (_, place) => place + 1);
}

function picturesOf(result: CanvasNodePayload | null | undefined): unknown[] {
  const { images } = asPlainObject(result?.derivative);
  return Array.isArray(images) ? images : [];
}

/** Above 0 only for a card that was filled from another card's run. */
const pictureIndex = (node: CanvasNode): number =>
  Number(asPlainObject(node.current_payload?.derivative).image_index) || 0;

const hasFurtherPictures = (node: CanvasNode): boolean =>
  gridRequest(node) !== '' && pictureIndex(node) === 0 && picturesOf(node.current_payload).length > 1;

/**
 * One run pays for several keyframe pictures, and the service puts only the first into its card. Whenever such a run
 * is seen to succeed, the others go into the idle, empty cards with the same request, oldest first. Writes that were
 * interrupted are completed when the canvas opens, or loads again after a failure.
 */
export function fillKeyframeCards(document: CanvasDocumentStore, notify: (text: string) => void): void {
  const handledRunIds = new Set<string>();
  let mayBeInterrupted = true;
  // Two runs with the same request must not choose the same cards.
  const inTurn = createLimiter(1);

  const isVacant = (node: CanvasNode) =>
    node.status !== 'failed' && !nodeDownloadUrl(node) && !document.recoveryNeeded(node.id);

  const cardsLike = (first: CanvasNode) =>
    document
      .getState()
      .nodes.filter((node) => gridRequest(node) === gridRequest(first))
      .sort((a, b) => a.created_at.localeCompare(b.created_at));

  /** Writes one picture into each card, as far as both last. Answers what went wrong, if anything. */
  async function write(result: CanvasRun['result'], indexes: number[], cards: CanvasNode[]): Promise<string> {
    for (const [place, index] of indexes.entries()) {
      const card = cards[place];
      if (!card) break;
      const { url } = asPlainObject(picturesOf(result)[index]);
      if (typeof url !== 'string' || !url) return `第 ${index + 1} 张分镜图未返回`;
      const payload = {
        ...result,
        // The result's own address and asset are those of the first picture.
        url,
        asset_id: undefined,
        preview_url: url,
        download_url: url,
        file_name: `video-keyframes-${index + 1}.png`,
        derivative: { ...asPlainObject(result?.derivative), image_index: index },
      };
      if (!(await document.writeNodePayload(card.id, payload, 'derivative_result'))) return '分镜图写回失败';
    }
    return '';
  }

  async function fill({ result }: CanvasRun, first: CanvasNode): Promise<string> {
    await document.reload();
    const cards = cardsLike(first).filter((node) => node.id !== first.id && isVacant(node));
    return write(result, furtherIndexes(first), cards);
  }

  /** Takes only the cards made directly after the first, because later ones wait for a run of their own. */
  async function resume(nodeId: string): Promise<string> {
    const first = document.findNode(nodeId);
    // A run that is still being recovered fills its cards itself.
    if (!first || document.recoveryNeeded(nodeId)) return '';
    const indexes = furtherIndexes(first).filter((index) => index < picturesOf(first.current_payload).length);
    const cards = cardsLike(first);
    const later = cards.slice(cards.indexOf(first) + 1).slice(0, indexes.length);
    const end = later.findIndex((node) => !isVacant(node) && pictureIndex(node) === 0);
    const own = end < 0 ? later : later.slice(0, end);
    const missing = indexes.filter((index) => !own.some((node) => pictureIndex(node) === index));
    return write(first.current_payload, missing, own.filter(isVacant));
  }

  const queue = (step: () => Promise<string>) =>
    void inTurn(step).then((problem) => problem && notify(problem));

  document.subscribe(({ runs, nodes, loading, error }, before) => {
    if (error) mayBeInterrupted = true;
    else if (mayBeInterrupted && !loading) {
      mayBeInterrupted = false;
      for (const { id } of nodes.filter(hasFurtherPictures)) queue(() => resume(id));
    }
    if (runs === before.runs) return;
    for (const run of Object.values(runs)) {
      const first = document.findNode(run.node_id);
      if (run.status !== 'succeeded' || !first || !gridRequest(first) || handledRunIds.has(run.run_id))
        continue;
      handledRunIds.add(run.run_id);
      queue(() => fill(run, first));
    }
  });
}
