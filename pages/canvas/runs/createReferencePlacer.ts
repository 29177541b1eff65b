import type { CanvasNode, CanvasPoint, CanvasSize } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import type { CanvasReplica } from '../document/CanvasReplica';
import { NEW_NODE_SIZE } from '../document/canvasNodes';
import type { CanvasEdits } from '../document/createCanvasEdits';
import type { LayoutSaver } from '../document/createLayoutSaver';
import { boxesOverlap, nodeBoxOf } from '../geometry/boardGeometry';
import { aspectFitSize } from '../layout/nodeSizing';
import { ensureCurrent } from '../media/nodeMedia';
import { type UploadedMedia, uploadCanvasMedia, uploadedPayload } from '../media/uploadCanvasMedia';
import { WORKFLOW_MODEL_KEY } from '../models/modelRoutes';

const GAP_TO_TARGET = 100;
/** Room for the title above a card. */
const GAP_BELOW = 36;

interface Reference {
  file: File;
  upload: UploadedMedia;
  nodeId?: string;
  isLinked?: boolean;
}

/** The size that the card of a picture will have. */
async function cardSizeFor(file: File): Promise<CanvasSize> {
  try {
    const { width, height } = await createImageBitmap(file, { resizeWidth: NEW_NODE_SIZE.width });
    return aspectFitSize(NEW_NODE_SIZE, width, height) ?? NEW_NODE_SIZE;
  } catch {
    // The service may read more formats than the browser.
    return NEW_NODE_SIZE;
  }
}

/** Left of the target, below the cards that are there. */
function placeLeftOf({ position }: CanvasNode, size: CanvasSize, nodes: readonly CanvasNode[]): CanvasPoint {
  const place = { x: position.x - GAP_TO_TARGET - size.width, y: position.y };
  const boxes = nodes.map(nodeBoxOf);
  for (;;) {
    const taken = boxes.find((box) => boxesOverlap(box, { ...place, ...size }));
    if (!taken) return place;
    place.y = taken.y + taken.height + GAP_BELOW;
  }
}

/**
 * Uploads attached images, puts each on the canvas left of its target and links it. Finished steps are remembered, so
 * that a retry continues where a failure stopped.
 */
export function createReferencePlacer(replica: CanvasReplica, layout: LayoutSaver, edits: CanvasEdits) {
  const cache = new Map<string, Reference>();

  async function upload(
    targetId: string,
    { id, file }: ComposerImageRef,
    modelKey: string,
  ): Promise<Reference> {
    const key = `${targetId}:${id}`;
    const cached = cache.get(key);
    if (cached && cached.file === file) return cached;
    if (!file?.type.startsWith('image/')) throw new UserRefusal('参考素材必须是可上传的图片文件');
    const reference = { file, upload: await uploadCanvasMedia(replica.apiClient, file, replica.isCurrent) };
    if (modelKey === WORKFLOW_MODEL_KEY && !reference.upload.assetId)
      throw new UserRefusal('参考图缺少当前账号的上传证明，请重新上传');
    cache.set(key, reference);
    return reference;
  }

  async function createNode(target: CanvasNode, file: File): Promise<CanvasNode> {
    const size = await cardSizeFor(file);
    const node = await edits.addNode('image', placeLeftOf(target, size, replica.getState().nodes));
    if (!node) throw new UserRefusal('参考图节点创建失败，尚未生成');
    layout.applyLayout({ nodes: [{ ...node, size }] });
    return node;
  }

  async function link(target: CanvasNode, reference: Reference): Promise<void> {
    ensureCurrent(replica);
    // The user may have deleted the node that a failed attempt left behind.
    const node = replica.findNode(reference.nodeId ?? null) ?? (await createNode(target, reference.file));
    reference.nodeId = node.id;
    const payload = uploadedPayload(reference.file, reference.upload, 'image');
    if (!(await edits.writeNodePayload(node.id, payload, 'reference_upload')))
      throw new UserRefusal('参考图保存失败，尚未生成');
    if (!(await edits.addEdge(node.id, target.id, 'reference')))
      throw new UserRefusal('参考图关联失败，尚未生成');
    reference.isLinked = true;
  }

  return {
    async place(target: CanvasNode, images: readonly ComposerImageRef[], modelKey: string): Promise<void> {
      const uploaded: [string, Reference][] = [];
      for (const image of images) uploaded.push([image.id, await upload(target.id, image, modelKey)]);
      // Another computer may have changed the canvas during the uploads.
      if (uploaded.some(([, { isLinked }]) => !isLinked)) await replica.reload();
      for (const [imageId, reference] of uploaded) {
        if (reference.isLinked) continue;
        await link(target, reference);
        replica.setState(({ linkedReferenceImageIds: linked }) => ({
          linkedReferenceImageIds: { ...linked, [target.id]: [...(linked[target.id] ?? []), imageId] },
        }));
      }
    },
  };
}
