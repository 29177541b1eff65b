import { failureMessage, withoutFullStop } from '../../../contracts/errors/failureMessage';
import type { ApiClient } from '../../api/ApiClient';
import { uploadFiles } from '../../api/uploads/uploads';
import { submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { saveOutcomeMessage } from '../../tasks/saving/saveResults';
import { sliceMotherImage } from '../../tasks/saving/sliceResults';
import {
  allMaterials,
  type GenerationOrder,
  type MaterialRole,
  type Materials,
  newGenerationTask,
} from './GenerationOrder';
import { generationKey, generationRequest } from './generationRequest';

/** The video studio's records have the page "video" too, and a recovery of their own. */
const SOURCE = 'generation_page';

export const isGenerationPageTask = ({ details }: GenerationTask): boolean => details?.source === SOURCE;

/** Scene and model pictures are optional: when their upload fails, the request goes on without them. */
async function uploadMaterials(api: ApiClient, files: Materials<File>) {
  const warnings: string[] = [];
  const upload = async (role: MaterialRole) =>
    files[role].length > 0 ? uploadFiles(api, files[role], role) : [];
  const uploadOptional = (role: MaterialRole, label: string) =>
    upload(role).catch((error) => {
      warnings.push(`${label}上传失败，已跳过：${withoutFullStop(failureMessage(error).text)}`);
      return [];
    });
  const reference = await upload('reference');
  const product = await upload('product');
  const [scene, model] = await Promise.all([
    uploadOptional('scene', '场景图'),
    uploadOptional('model', '模特图'),
  ]);
  return { urls: { product, model, scene, reference }, warnings };
}

const TOO_FEW_TILES = '服务端已完成，但本地暂未整理出 4 张图片';

const cutBuyerShow = (reply: unknown, task: GenerationTask) =>
  sliceMotherImage(task, reply, {
    grids: [{ rows: 2, cols: 2 }],
    otherGrid: TOO_FEW_TILES,
    missingTiles: TOO_FEW_TILES,
  });

/** Uploads, sends, polls and saves one order. Its record, named by `id`, reports every step. */
export function sendLegacyGeneration(api: ApiClient, order: GenerationOrder) {
  const { page, businessMode, model, files } = order;
  const isBuyerShow = page === 'buyer_show';
  const task: GenerationTask = {
    ...newGenerationTask(order),
    status: '上传素材',
    progress: 20,
    message: `已读取 ${allMaterials(page, files).length} 个文件`,
    details: { source: SOURCE, pictureKey: generationKey(order) },
  };
  const submission = submitLegacyPageRequest({
    api,
    task,
    files: { baseName: `${businessMode}_${page}` },
    kind: page === 'video' ? 'video' : 'image',
    submitMethod: page === 'detail' && model === 'image_gpt' ? 'detail' : 'generation',
    async prepare(say) {
      const { urls, warnings } = await uploadMaterials(api, files);
      const message = [`已上传 ${allMaterials(page, urls).length} 个文件`, ...warnings].join('；');
      say({ status: '提交任务', progress: 40, message });
      return generationRequest(order, undefined, task.id, urls).payload;
    },
    ...(isBuyerShow && { pictures: cutBuyerShow }),
    words: {
      saved: (outcome) => ({ message: saveOutcomeMessage(outcome, isBuyerShow ? '张买家秀' : '个结果') }),
    },
  });
  return { id: task.id, ...submission };
}
