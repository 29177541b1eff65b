import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import type { GenerationV2ResolutionOption } from '../../../contracts/generation-v2/capabilityOptions';
import { paramValue } from '../../../contracts/legacy/formFields';
import { wireBusinessMode } from '../../../contracts/values/businessMode';
import type { PlainRecord } from '../../../contracts/values/records';
import { resultUrlsFromResponse } from '../../api/taskReply';
import type { PrepareResult } from '../../tasks/generation-v2/settleImageRequest';
import { sliceMotherImage } from '../../tasks/saving/sliceResults';
import { allMaterials, type GenerationOrder, type Materials } from './GenerationOrder';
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

/** The request of a poster or detail order to Vessa 3.5. */
export function v2GenerationBody(
  order: GenerationOrder,
  tier: GenerationV2ResolutionOption | undefined,
  id: string,
  urls: Materials<string>,
): PlainRecord {
  const { page, businessMode } = order;
  const isDetail = page === 'detail';
  const ratio = v2Ratio(order);
  const problem = v2SizeProblem(tier, ratio, '当前工作流尚未开放此清晰度，请重新选择');
  if (!tier || problem) throw new UserRefusal(problem);
  const slicing = {
    slice_cols: 3,
    slice_rows: 3,
    display_output_count: 9,
    tile_ratio: ratio,
    client_result_flow: 'collage_then_client_slice',
  };
  const body = {
    model: 'image_gpt_2_5',
    business_mode: wireBusinessMode(businessMode),
    workspace: page,
    task_type: isDetail ? 'detail_collage' : 'poster',
    client_request_id: id,
    prompt: generationPrompt(order, ratio).trim(),
    output_count: 1,
    aspect_ratio: ratio,
    aspectRatio: tier.aspectRatioSizes[ratio],
    resolution: tier.value,
    ...(isDetail && { params: slicing }),
    image_refs: allMaterials(page, urls).map((url) => ({ role: 'reference_image', url })),
  };
  return { ...buildGenerationV2Body(body, 'quote') };
}

export const v2Ratio = ({ params }: GenerationOrder): string => paramValue(params, '输出比例', '3:4');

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
