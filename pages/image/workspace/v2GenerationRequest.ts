import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import type { GenerationV2ResolutionOption } from '../../../contracts/generation-v2/capabilityOptions';
import { paramValue } from '../../../contracts/legacy/formFields';
import { wireBusinessMode } from '../../../contracts/values/businessMode';
import type { ApiClient } from '../../api/ApiClient';
import { resultUrlsFromResponse } from '../../api/taskReply';
import { uploadFiles } from '../../api/uploads/uploads';
import { accountScopeOf } from '../../base/accountScope';
import { makeGenerationDraftKey } from '../../tasks/generation-v2/generationDraftKey';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { PrepareResult } from '../../tasks/generation-v2/settleImageRequest';
import { sliceMotherImage } from '../../tasks/saving/sliceResults';
import { type GenerationOrder, newGenerationTask, orderKey } from './GenerationOrder';
import { generationPrompt } from './generationPrompt';

/** Why Vessa 3.5 can't make this ratio at this resolution; empty when it can. The resolution is never lowered. */
export function v2SizeProblem(
  tier: GenerationV2ResolutionOption | undefined,
  ratio: string,
  tierClosed: string,
): string {
  if (!tier || tier.disabled) return tier?.disabledReason || tierClosed;
  return tier.aspectRatioSizes[ratio] ? '' : '当前清晰度不支持此比例，请重新选择比例；不会自动降低清晰度。';
}

/** Equal for two orders that ask for the same. */
export const v2OrderKey = (order: GenerationOrder, tier?: GenerationV2ResolutionOption): string =>
  makeGenerationDraftKey([orderKey(order), tier?.value]);

/** Uploads the pictures of a poster or detail order and makes its unsent record. Nothing here costs points. */
export async function prepareV2QuoteRequest(
  api: ApiClient,
  order: GenerationOrder,
  tier: GenerationV2ResolutionOption | undefined,
): Promise<PendingImageRequest> {
  const { page, businessMode, params, files, outputDir } = order;
  const isDetail = page === 'detail';
  if (!outputDir) throw new UserRefusal('请先选择保存目录');
  if (isDetail && files.product.length === 0) throw new UserRefusal('请先上传商品图');
  const ratio = paramValue(params, '输出比例', '3:4');
  const problem = v2SizeProblem(tier, ratio, '当前工作流尚未开放此清晰度，请重新选择');
  if (!tier || problem) throw new UserRefusal(problem);

  const task = newGenerationTask(order);
  const slicing = {
    slice_cols: 3,
    slice_rows: 3,
    display_output_count: 9,
    tile_ratio: ratio,
    client_result_flow: 'collage_then_client_slice',
  };
  // Checked before the uploads, so that a bad prompt is refused at once.
  const body = buildGenerationV2Body(
    {
      model: 'image_gpt_2_5',
      business_mode: wireBusinessMode(businessMode),
      workspace: page,
      task_type: isDetail ? 'detail_collage' : 'poster',
      client_request_id: task.id,
      prompt: generationPrompt(order, ratio).trim(),
      output_count: 1,
      aspect_ratio: ratio,
      aspectRatio: tier.aspectRatioSizes[ratio],
      resolution: tier.value,
      ...(isDetail && { params: slicing }),
    },
    'quote',
  );
  const roles = (['product', 'model', 'scene', 'reference'] as const).filter(
    (role) => files[role].length > 0,
  );
  const urls = (await Promise.all(roles.map((role) => uploadFiles(api, files[role], role)))).flat();
  const image_refs = urls.map((url) => ({ role: 'reference_image', url }));
  return {
    ...task,
    outputDir,
    status: '准备生成',
    progress: 0,
    message: '正在校验服务端费用，尚未提交生成',
    generationRoute: 'v2',
    generationBatchId: task.id,
    generationSubmissionState: 'unconfirmed',
    resultIndex: 0,
    storageAccountScope: accountScopeOf(order.session),
    details: {
      model: 'Vessa3.5',
      ratio,
      resolution: tier.value,
      materialCount: String(urls.length),
      pictureKey: v2OrderKey(order, tier),
    },
    regenerateRequest: {
      submitMethod: 'generation-v2',
      payload: { ...buildGenerationV2Body({ ...body, image_refs }, 'quote') },
    },
  };
}

export const prepareV2Result: PrepareResult = async (task, receipt) => {
  if (task.regenerateRequest.submitMethod !== 'generation-v2')
    throw new UserRefusal('缺少原任务的结果处理参数');
  if (task.page === 'poster') return resultUrlsFromResponse(receipt).slice(0, 1);
  return sliceMotherImage(task, receipt, {
    grids: [{ rows: 3, cols: 3 }],
    otherGrid: '详情页原任务切片参数不一致，请保留母图并联系支持',
    missingTiles: '详情页切片未完成，已保留原任务，可重新保存，无需重新生成',
  });
};
