import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isHttpUrlWithHost } from '../../../contracts/values/addresses';
import { nodeAssetId, nodeDownloadUrl } from '../document/canvasNodes';
import type { CanvasGenerationForm } from '../models/CanvasGenerationForm';
import { WORKFLOW_MODEL_KEY } from '../models/modelRoutes';

interface GenerationReferences {
  form: CanvasGenerationForm;
  sources: readonly CanvasNode[];
  /** The attached images. */
  images: readonly { id: string }[];
}

/** Refuses reference images that the model could not use, before anything is uploaded. */
export function checkReferences({ form, sources, images }: GenerationReferences): void {
  const imageSources = sources.filter(({ type }) => type === 'image');
  if (form.model === WORKFLOW_MODEL_KEY && imageSources.some((source) => !nodeAssetId(source)))
    throw new UserRefusal('参考图缺少当前账号的上传证明，请下载原图后重新上传并替换参考连线');
  if (imageSources.some((source) => !isHttpUrlWithHost(nodeDownloadUrl(source))))
    throw new UserRefusal('上游参考图尚无可用云端地址，请先上传素材');
  const knownIds = [...images, ...sources].map(({ id }) => id);
  if (form.image_refs.some(({ id }) => !knownIds.includes(id)))
    throw new UserRefusal('参考图未关联到当前节点，请重新添加后生成');
}
