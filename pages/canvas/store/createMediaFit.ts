import type { CanvasNode, CanvasSize } from '../../../contracts/canvas/CanvasDocument';
import { isNodeRunning, isVisualNode } from '../document/canvasNodes';
import { aspectFitSize } from '../layout/nodeSizing';
import type { CanvasDocumentStore } from './createCanvasDocument';

/** Identifies the picture or video that a card shows; empty when it shows none. */
export function mediaSourceKey(node: CanvasNode): string {
  const { asset_id, assetId, preview_url, download_url, url, thumbnail_url } = node.current_payload ?? {};
  const source = asset_id || assetId || preview_url || download_url || url || thumbnail_url;
  return isVisualNode(node) && source ? JSON.stringify([node.type, node.current_version, source]) : '';
}

/** Gives each card the proportions of its media, once for each picture or video it shows. */
export function createMediaFit(document: CanvasDocumentStore) {
  /** By node id: the media that the card was fitted to, with its natural size. */
  const fits = new Map<string, { key: string; media: CanvasSize }>();
  let held: { nodeId: string; deferred?: () => void } | null = null;

  const isFitted = (node: CanvasNode) => fits.get(node.id)?.key === mediaSourceKey(node);

  function fitNodeToMedia(reported: CanvasNode, width: number, height: number) {
    const node = document.findNode(reported.id);
    const key = mediaSourceKey(reported);
    if (!node || !key || key !== mediaSourceKey(node) || isNodeRunning(node) || isFitted(node)) return;
    const size = aspectFitSize(node.size, width, height);
    if (!size || !document.isCurrent()) return;
    if (held?.nodeId === node.id) {
      held.deferred = () => fitNodeToMedia(reported, width, height);
      return;
    }
    fits.set(node.id, { key, media: { width, height } });
    if (size !== node.size) document.applyLayout({ nodes: [{ ...node, size }] });
  }

  return {
    isFitted,
    fitNodeToMedia,
    /** For a size that dates from before the fit. */
    sizeKeepingFit(node: CanvasNode, size: CanvasSize): CanvasSize {
      const fit = isFitted(node) && fits.get(node.id);
      return (fit && aspectFitSize(size, fit.media.width, fit.media.height)) || size;
    },
    /** Defers the fit of a node while the pointer moves or resizes it. */
    hold(nodeId: string) {
      held = { nodeId };
    },
    release() {
      const deferred = held?.deferred;
      held = null;
      deferred?.();
    },
  };
}

export type MediaFit = ReturnType<typeof createMediaFit>;
