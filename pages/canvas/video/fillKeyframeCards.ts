import type { CanvasNode, CanvasRun } from '../../../contracts/canvas/CanvasDocument';
import { asPlainObject } from '../../../contracts/values/records';
import { createLimiter } from '../../base/createLimiter';
import { nodeDownloadUrl } from '../document/canvasNodes';
import type { CanvasDocumentStore } from '../document/createCanvasDocument';

const GRID_PARAMS = ['split_strategy', 'max_keyframes', 'max_grid_images', 'include_timestamps'];

/** Equal for keyframe cards with the same request; empty for any other node. */
function gridRequest({ editor_state: { canvas_derivative_spec: spec } }: CanvasNode): string {
  if (spec?.action !== 'video_keyframe_grid') return '';
  return JSON.stringify([spec.source_node_id, GRID_PARAMS.map((name) => spec.params?.[name])]);
}

/**
 * One run pays for several keyframe pictures, and the service puts only the first into its card. Whenever such a run
 * is seen to succeed, the others go into the idle, empty cards with the same request, oldest first.
 */
export function fillKeyframeCards(document: CanvasDocumentStore, notify: (text: string) => void): void {
  const handledRunIds = new Set<string>();
  // Two runs with the same request must not choose the same cards.
  const inTurn = createLimiter(1);

  /** Answers what went wrong, if anything. */
  async function fill({ result }: CanvasRun, first: CanvasNode): Promise<string> {
    await document.reload();
    const derivative = asPlainObject(result?.derivative);
    const images = Array.isArray(derivative.images) ? derivative.images : [];
    const cards = document
      .getState()
      .nodes.filter((node) => node.id !== first.id && gridRequest(node) === gridRequest(first))
      .filter(
        (node) => node.status !== 'failed' && !nodeDownloadUrl(node) && !document.recoveryNeeded(node.id),
      )
      .sort((a, b) => a.created_at.localeCompare(b.created_at))
      .slice(0, Number(first.editor_state.canvas_derivative_spec?.params?.max_grid_images) - 1);
    for (const [place, card] of cards.entries()) {
      const index = place + 1;
      const { url } = asPlainObject(images[index]);
      if (typeof url !== 'string' || !url) return `第 ${index + 1} 张分镜图未返回`;
      const payload = {
        ...result,
        // The result's own address and asset are those of the first picture.
        url,
        asset_id: undefined,
        preview_url: url,
        download_url: url,
        file_name: `video-keyframes-${index + 1}.png`,
        derivative: { ...derivative, image_index: index },
      };
      if (!(await document.writeNodePayload(card.id, payload, 'derivative_result'))) return '分镜图写回失败';
    }
    return '';
  }

  document.subscribe(({ runs }, before) => {
    if (runs === before.runs) return;
    for (const run of Object.values(runs)) {
      const first = document.findNode(run.node_id);
      if (run.status !== 'succeeded' || !first || !gridRequest(first) || handledRunIds.has(run.run_id))
        continue;
      handledRunIds.add(run.run_id);
      void inTurn(() => fill(run, first)).then((problem) => problem && notify(problem));
    }
  });
}
