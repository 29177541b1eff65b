import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { buildBuyerShowMotherPrompt } from '../../../contracts/legacy/collagePrompts';
import { type BusinessMode, wireBusinessMode } from '../../../contracts/values/businessMode';
import { BUYER_SHOW_SOURCE } from '../../../contracts/values/collage';
import { recordText } from '../../../contracts/values/fieldText';
import { imageModelAspectRatio } from '../../../contracts/values/imageModels';
import type { PlainRecord } from '../../../contracts/values/records';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import type { AccountSession } from '../../api/AccountSession';
import { currentAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { ANY_FILE, fileAddress, requestKey } from '../../tasks/records/requestKey';
import type { PreparedImages } from '../../tasks/saving/saveResults';
import { slicedImagesFromResult } from '../../tasks/saving/sliceResults';

export type BuyerShowPageKey = 'buyer_show' | 'buyer_show_batch';

export const BUYER_SHOW_STYLES: Readonly<Record<string, string>> = {
  real_user_photo: '真实用户照片',
  home_natural: '居家自然',
  street_natural: '街拍自然',
  handheld: '手持展示',
  outfit: '穿搭上身',
  daily_use: '日常使用',
};

export const BUYER_REFERENCE_STRENGTHS: Readonly<Record<string, string>> = {
  low: '低',
  medium: '中',
  high: '高',
};

/** What both pages let the user choose for a set of four photos. */
export interface BuyerShowOptions {
  readonly ratio: string;
  readonly resolution: string;
  readonly strength: string;
  readonly style: string;
  readonly requirePerson: boolean;
  /** Show another model than the person in the reference photo. */
  readonly regenerateModel: boolean;
}

export const defaultBuyerShowOptions: BuyerShowOptions = {
  ratio: '3:4',
  resolution: '4K',
  strength: 'medium',
  style: 'real_user_photo',
  requirePerson: true,
  regenerateModel: false,
};

export interface BuyerShowSubject {
  readonly productName: string;
  readonly category: string;
  readonly scene: string;
}

export interface BuyerShowTaskInput extends Partial<BuyerShowOptions>, BuyerShowSubject {
  id: string;
  batchId?: string;
  rowId?: string;
  page: BuyerShowPageKey;
  businessMode: BusinessMode;
  session: Pick<AccountSession, 'actor_user_name'>;
  productUrl: string;
  referenceUrl?: string;
  outputDir: string;
  /** A folder for the photos inside of it. */
  subDir?: string;
}

/** The style needs a person, and none may be shown: the product is shown by itself. */
export const lacksPerson = ({ style, requirePerson }: BuyerShowOptions): boolean =>
  !requirePerson && (style === 'outfit' || style === 'handheld');

function buyerShowPrompt(input: BuyerShowTaskInput & BuyerShowOptions, size: string): string {
  const { style, referenceUrl } = input;
  const tile = size.split('x').map((side) => Number(side) / 2);
  const label = lacksPerson(input)
    ? '自然商品展示，不出现人物'
    : (BUYER_SHOW_STYLES[style] ?? BUYER_SHOW_STYLES.real_user_photo);
  const base = buildBuyerShowMotherPrompt({
    ...input,
    outputRatio: input.ratio,
    hasBuyerReference: Boolean(referenceUrl),
  });
  return [
    base.replace(
      /^整张母图目标尺寸为 [^。]*。/m,
      `整张母图目标尺寸为 ${size}，四切后每格为 ${tile.join('x')}。`,
    ),
    `画面风格：${label}。`,
    ...(referenceUrl ? [`买家参考图强度：${BUYER_REFERENCE_STRENGTHS[input.strength] ?? '中'}。`] : []),
  ].join('\n');
}

/** The record and request of one 2 x 2 collage, which the client cuts into four photos. */
export function buildBuyerShowTask(given: BuyerShowTaskInput): PendingImageRequest {
  const input = { ...defaultBuyerShowOptions, ...given };
  const { id, page, businessMode, ratio, resolution, productUrl, referenceUrl } = input;
  const productName = input.productName.trim();
  const category = input.category.trim();
  if (!productName && !category) throw new UserRefusal('商品名称或商品类目至少填写一个');
  const size = imageModelAspectRatio('image_gpt_2_5', ratio, resolution);
  if (!size) throw new UserRefusal('请选择当前母图清晰度支持的比例');

  const request = {
    model: 'image_gpt_2_5',
    business_mode: wireBusinessMode(businessMode),
    workspace: 'buyer_show',
    client_request_id: id,
    prompt: buyerShowPrompt(input, size),
    output_count: 1,
    aspect_ratio: ratio,
    aspectRatio: size,
    resolution,
    task_type: 'buyer_show',
    reference_roles: {
      product: [{ url: productUrl }],
      ...(referenceUrl && { buyer_reference: [{ url: referenceUrl }] }),
    },
    params: {
      slice_rows: 2,
      slice_cols: 2,
      display_output_count: 4,
      client_result_flow: 'collage_then_client_slice',
      tile_ratio: ratio,
    },
  };
  const now = isoNow();
  return {
    id,
    storageAccountScope: currentAccountScope().accountScope,
    businessMode,
    page,
    outputDir: input.outputDir,
    ...(input.subDir && { resultFiles: { baseName: id, subDirs: [input.subDir] } }),
    workspace: workspaceLabel(page === 'buyer_show_batch' ? '买家秀批量' : '买家秀'),
    title: productName || category,
    outputCount: '4',
    status: '准备中',
    progress: 0,
    operator: input.session.actor_user_name || '当前账号',
    selectedClientModel: 'image_gpt_2_5',
    targetOutputSize: resolution,
    generationRoute: 'v2',
    generationBatchId: input.batchId ?? id,
    generationSubmissionState: 'unconfirmed',
    resultIndex: 0,
    regenerateRequest: {
      submitMethod: 'generation-v2',
      payload: { ...buildGenerationV2Body(request, 'quote') },
    },
    details: {
      buyerShowRowId: input.rowId ?? id,
      模型: 'Vessa3.5',
      母图清晰度: `${resolution} · ${size}`,
      比例: ratio,
      商品名称: productName,
      商品类目: category,
      场景: input.scene.trim(),
    },
    createdAt: now,
    updatedAt: now,
  };
}

/** See `requestKey`. */
export const buyerShowRequestKey = (
  input: Omit<BuyerShowTaskInput, 'id' | 'session' | 'productUrl' | 'referenceUrl' | 'outputDir'>,
  { productFile, referenceFile }: { productFile?: File; referenceFile?: File },
): string =>
  requestKey((id) => {
    const productUrl = productFile ? fileAddress(productFile) : '';
    const referenceUrl = referenceFile && fileAddress(referenceFile);
    const session = { actor_user_name: '' };
    return buildBuyerShowTask({ ...input, id, session, productUrl, referenceUrl, outputDir: '' })
      .regenerateRequest;
  });

/** One set of the chosen size, to be priced before there is a photo. */
export const buyerShowPriceRequest = (
  options: BuyerShowOptions,
  businessMode: BusinessMode,
  id: string,
): PlainRecord =>
  buildBuyerShowTask({
    ...options,
    id,
    page: 'buyer_show',
    businessMode,
    session: {},
    productName: '商品',
    category: '',
    scene: '',
    productUrl: ANY_FILE,
    outputDir: '',
  }).regenerateRequest.payload;

export const isBuyerShowV2Task = ({ regenerateRequest: request }: GenerationTask): boolean =>
  request?.submitMethod === 'generation-v2' &&
  request.payload.workspace === 'buyer_show' &&
  request.payload.task_type === 'buyer_show';

/** The four quarters of a finished collage, in reading order. */
export async function buyerShowSliceSpec(task: GenerationTask, reply: unknown): Promise<PreparedImages> {
  if (!isBuyerShowV2Task(task)) throw new UserRefusal('原任务不属于Vessa3.5买家秀，请从任务记录恢复');
  return slicedImagesFromResult(reply, {
    serverOutputCount: 1,
    displayOutputCount: 4,
    rows: 2,
    cols: 2,
    tileRatio: recordText(task.regenerateRequest?.payload, ['aspect_ratio'], '3:4'),
    sourceBaseName: BUYER_SHOW_SOURCE,
    singleOutput: false,
  });
}
