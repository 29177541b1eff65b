import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { GenerationV2ResolutionOption } from '../../../contracts/generation-v2/capabilityOptions';
import type { ApiClient } from '../../api/ApiClient';
import { uploadFiles } from '../../api/uploads/uploads';
import { newImageRequest } from '../../tasks/generation-v2/newImageRequest';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import {
  allMaterials,
  type GenerationOrder,
  type MaterialRole,
  newGenerationTask,
  noMaterials,
} from './GenerationOrder';
import { generationKey, generationRequest } from './generationRequest';
import { v2Ratio } from './v2GenerationRequest';

/** Uploads the pictures of a poster or detail order and makes its unsent record. Nothing here costs points. */
export async function prepareV2Generation(
  api: ApiClient,
  order: GenerationOrder,
  tier: GenerationV2ResolutionOption | undefined,
): Promise<PendingImageRequest> {
  const { page, files, outputDir } = order;
  if (!outputDir) throw new UserRefusal('请先选择保存目录');
  if (page === 'detail' && files.product.length === 0) throw new UserRefusal('请先上传商品图');
  const task = newGenerationTask(order);
  // A bad prompt is refused before the uploads.
  generationRequest(order, tier, task.id, noMaterials);
  const upload = (role: MaterialRole) =>
    files[role].length > 0 ? uploadFiles(api, files[role], role) : Promise.resolve([]);
  const [product, model, scene, reference] = await Promise.all([
    upload('product'),
    upload('model'),
    upload('scene'),
    upload('reference'),
  ]);
  const urls = { product, model, scene, reference };
  const details = {
    model: 'Vessa3.5',
    ratio: v2Ratio(order),
    resolution: tier?.value ?? '',
    materialCount: String(allMaterials(page, urls).length),
    pictureKey: generationKey(order, tier),
  };
  return newImageRequest({ ...task, details }, generationRequest(order, tier, task.id, urls));
}
