import { failureMessage } from '../../../../contracts/errors/failureMessage';
import { downloadFinalOriginal, sniffImageMime } from '../../library/poseFiles';
import { receiptKey } from '../submit/poseSources';
import type { PoseContext } from './createPoseContext';
import type { PoseState } from './PoseState';

type Preview = PoseState['previews'][string];

async function createPrivateReferencePreview(assetId: string): Promise<Preview> {
  if (!globalThis.orvanta?.poseDownloadAsset) return { error: '私有云参考图预览尚未就绪' };
  try {
    const bytes = await downloadFinalOriginal(assetId, orvanta.poseDownloadAsset);
    return { url: URL.createObjectURL(new Blob([bytes], { type: sniffImageMime(bytes) })) };
  } catch (error) {
    return { error: failureMessage(error, '云参考图预览失败，请稍后重试').text };
  }
}

/** Keeps a local preview of each selected own pose, and releases it with the selection. Returns the stop. */
export function followPrivatePreviews({ store, get, set }: PoseContext): () => void {
  /** By receipt id. */
  const loads = new Map<string, Promise<Preview>>();

  function release(receiptId: string): void {
    void loads.get(receiptId)?.then(({ url }) => url && URL.revokeObjectURL(url));
    loads.delete(receiptId);
    const { [receiptId]: _released, ...previews } = get().previews;
    set({ previews });
  }

  async function load(receiptId: string, assetId: string): Promise<void> {
    const loading = createPrivateReferencePreview(assetId);
    loads.set(receiptId, loading);
    const preview = await loading;
    if (loads.get(receiptId) !== loading) return;
    const localUploads = get().localUploads.filter((tile) => !preview.url || tile.receiptId !== receiptId);
    set({ previews: { ...get().previews, [receiptId]: preview }, localUploads });
  }

  const unsubscribe = store.subscribe(({ active, selection, readyPoses }, before) => {
    if (active === before.active && selection === before.selection && readyPoses === before.readyPoses)
      return;
    const wanted = active
      ? readyPoses.filter(({ receiptId }) => selection.includes(receiptKey(receiptId)))
      : [];
    for (const id of loads.keys()) if (!wanted.some(({ receiptId }) => receiptId === id)) release(id);
    for (const pose of wanted)
      if (!loads.has(pose.receiptId)) void load(pose.receiptId, pose.referenceAssetId);
  });

  return () => {
    unsubscribe();
    for (const id of loads.keys()) release(id);
  };
}
