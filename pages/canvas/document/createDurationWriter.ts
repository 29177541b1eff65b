/*
 * Writes a measured video length into the node's payload and lets calls for the same media and
 * length share one attempt. The write runs as a turn of the replica's queue after a layout save,
 * and checks there that the node still holds the measured media and is not busy.
 */
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { asPlainObject } from '../../../contracts/values/records';
import type { CanvasReplica } from './CanvasReplica';
import { isNodeBusy, isVideoNode } from './canvasNodes';
import { saveNodeChanges } from './createCanvasEdits';
import type { LayoutSaver } from './createLayoutSaver';

const mediaFingerprint = ({ id, current_version, current_payload: payload }: CanvasNode): string =>
  JSON.stringify([
    id,
    current_version,
    payload?.asset_id,
    payload?.preview_url,
    payload?.download_url,
    payload?.url,
  ]);

/** Stores the length that a card measured in its video, once for each video and length. A failure can be repeated. */
export function createDurationWriter(replica: CanvasReplica, layout: LayoutSaver) {
  const attempts = new Map<string, Promise<boolean>>();

  async function write(measured: CanvasNode, seconds: number): Promise<boolean> {
    const layoutSaved = layout.flushLayout();
    const saved = await replica.change('视频真实时长未能保存，请重新载入素材后重试', async () => {
      const node = replica.findNode(measured.id);
      const payload = node?.current_payload;
      if (!(await layoutSaved) || !payload || !isVideoNode(node) || isNodeBusy(node)) return false;
      // The card may have received another video while the write waited, and the old length must
      // not be stored for it.
      if (mediaFingerprint(node) !== mediaFingerprint(measured)) return false;
      const attributes = asPlainObject(payload.attributes);
      if (payload.duration_seconds === seconds && attributes.duration_seconds === seconds) return true;
      await saveNodeChanges(replica, node.id, {
        current_payload: {
          ...payload,
          duration_seconds: seconds,
          attributes: { ...attributes, duration_seconds: seconds },
        },
        commit_reason: 'video_metadata',
      });
      return true;
    });
    return saved === true;
  }

  return async function persistVideoMetadata(node: CanvasNode, seconds: number): Promise<boolean> {
    if (!Number.isFinite(seconds) || seconds <= 0) return false;
    const key = `${mediaFingerprint(node)}:${seconds}`;
    // Nothing is awaited before the attempt is stored, so two calls at once for 12.5 seconds share
    // one write. A length of 12.4 has a key of its own.
    const attempt = attempts.get(key) ?? write(node, seconds);
    attempts.set(key, attempt);
    const saved = await attempt;
    // A success stays in the map and answers later calls; a failure is dropped so that the next
    // call writes again.
    if (!saved) attempts.delete(key);
    return saved;
  };
}
