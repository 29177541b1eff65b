import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import type { CanvasReplica } from '../document/CanvasReplica';
import type { CanvasEdits } from '../document/createCanvasEdits';
import { ensureCurrent } from '../media/nodeMedia';
import { type UploadedMedia, uploadCanvasMedia, uploadedPayload } from '../media/uploadCanvasMedia';
import { WORKFLOW_MODEL_KEY } from '../models/modelRoutes';

const GAP_TO_TARGET = 100;
const STACK_OFFSET = 80;

interface Reference {
  file: File;
  upload: UploadedMedia;
  nodeId?: string;
  isLinked?: boolean;
}

/**
 * Uploads attached images, puts each on the canvas left of its target and links it. Finished steps are remembered, so
 * that a retry continues where a failure stopped.
 */
export function createReferencePlacer(replica: CanvasReplica, edits: CanvasEdits) {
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

  async function link(target: CanvasNode, reference: Reference, index: number): Promise<void> {
    ensureCurrent(replica);
    const position = {
      x: target.position.x - target.size.width - GAP_TO_TARGET,
      y: target.position.y + index * STACK_OFFSET,
    };
    // The user may have deleted the node that a failed attempt left behind.
    const node = replica.findNode(reference.nodeId ?? null) ?? (await edits.addNode('image', position));
    if (!node) throw new UserRefusal('参考图节点创建失败，尚未生成');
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
      for (const [index, [imageId, reference]] of uploaded.entries()) {
        if (reference.isLinked) continue;
        await link(target, reference, index);
        replica.setState(({ linkedReferenceImageIds: linked }) => ({
          linkedReferenceImageIds: { ...linked, [target.id]: [...(linked[target.id] ?? []), imageId] },
        }));
      }
    },
  };
}
