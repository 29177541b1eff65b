import { legacySliceSpec } from '../../../contracts/legacy/collageRequests';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { workspaceLabelForTemplate } from '../../../contracts/values/pages';
import type { AccountSession } from '../../api/AccountSession';
import { isoNow } from '../../base/isoNow';
import { makeClientRequestId } from '../../base/requestIds';
import type { FieldTexts } from '../../forms/formDrafts';
import type { GenerationTask } from '../../tasks/records/GenerationTask';

export type GenerationMode = 'product' | 'detail' | 'poster' | 'buyer_show' | 'video';

export type MaterialRole = 'product' | 'model' | 'scene' | 'reference';
export type Materials<Item> = Readonly<Record<MaterialRole, readonly Item[]>>;

export const noMaterials: Materials<never> = { product: [], model: [], scene: [], reference: [] };

/** Everything that one press of the button asks for. */
export interface GenerationOrder {
  readonly page: GenerationMode;
  readonly businessMode: BusinessMode;
  readonly title: string;
  readonly detailCount: number;
  /** The video model in the video mode, else the image model. */
  readonly model: string;
  readonly prompt: string;
  readonly params: FieldTexts;
  readonly files: Materials<File>;
  readonly outputDir: string;
  readonly session: AccountSession;
}

/** In the order in which the service receives them. */
export const allMaterials = <Item>(
  page: GenerationMode,
  { product, model, scene, reference }: Materials<Item>,
): Item[] =>
  page === 'buyer_show' ? [...reference, ...product] : [...product, ...model, ...scene, ...reference];

/** Why nothing can be sent; empty when it can. */
export function orderRefusal({ page, model, files, session }: GenerationOrder): string {
  if (!session.access_token) return '请先登录账号后再提交任务';
  if (page === 'video') {
    if (model !== 'video_google_omni') return '该视频模型暂不可用，请选择已开放的视频模型';
    return files.reference.length > 0 ? '' : '请先上传参考图';
  }
  if (files.product.length > 0) return '';
  if (page === 'poster')
    return model === 'image_nanoBanana2_1' || model === 'image_vessa2_5' ? '' : '请先上传参考图';
  return page === 'buyer_show' ? '请先上传要生成买家秀的商品图' : '请先上传商品图';
}

/** The fields that the records of all modes share, under a new request id. */
export function newGenerationTask(order: GenerationOrder): GenerationTask {
  const { page, businessMode, session } = order;
  const { displayOutputCount, singleOutput } = legacySliceSpec(page);
  const now = isoNow();
  return {
    id: makeClientRequestId(`${businessMode}-${page.replace('_', '-')}`, session),
    businessMode,
    page,
    workspace: workspaceLabelForTemplate(page, businessMode),
    title: page === 'buyer_show' ? '买家秀' : order.title,
    outputCount: String(displayOutputCount),
    operator: session.actor_user_name || '当前账号',
    outputDir: order.outputDir,
    selectedClientModel: order.model,
    clientResultFlow: singleOutput ? 'single_output' : 'collage_then_client_slice',
    createdAt: now,
    updatedAt: now,
  };
}

export const ORDER_UNDER_WAY = '这份任务正在处理，结果会自动更新';
