import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import {
  buildDetailMotherPrompt,
  buildProductMainMotherPrompt,
} from '../../../contracts/legacy/collagePrompts';
import { type BusinessMode, wireBusinessMode } from '../../../contracts/values/businessMode';
import { imageModelAspectRatio } from '../../../contracts/values/imageModels';
import { tierPixelSize } from '../../../contracts/values/pixelSizes';
import type { PlainRecord } from '../../../contracts/values/records';
import type { RegenerateRequest } from '../../tasks/records/GenerationTask';
import { buildSkuImageRequest } from '../sku/skuImageRequest';
import { SKU_SIZE_TIER } from '../sku/skuPresets';
import type { PackageForm } from './PackageForm';
import {
  PACKAGE_DETAIL_COUNT,
  PACKAGE_GRID_SIDES,
  PACKAGE_STEP_WORKSPACES,
  PACKAGE_TASK_TYPES,
  type PackageStep,
} from './packageSteps';

/** What the pictures are made of. */
export interface PackageUrls {
  product: string;
  /** Of the SKU step. */
  references: readonly string[];
}

/** One picture of a product, as far as its request needs it. */
interface AskedPicture {
  step: PackageStep;
  /** Of the product. */
  name: string;
  /** Of an SKU picture. */
  quantity?: number;
}

/** A form and the business mode that it is filled in for. */
export type PackageSettings = PackageForm & { readonly businessMode: BusinessMode };

/** SKU pictures have no prompt. */
type PromptStep = Exclude<PackageStep, 'sku_images'>;

/** What the user added for all products. The fields for it are shown with the automatic prompts only. */
function addedHint(order: PackageSettings, step: PromptStep): string {
  if (step === 'white_bg') return order.white_bg.productType.trim();
  const { promptMode, productHint } = order[step];
  return promptMode === 'auto' ? productHint.trim() : '';
}

function productHint(order: PackageSettings, step: PromptStep, name: string): string {
  const added = addedHint(order, step);
  return added && added !== name ? `${name}；${added}` : name;
}

function packagePrompt(
  order: PackageSettings,
  step: PromptStep,
  name: string,
  motherPixelSize?: string,
): string {
  const hint = productHint(order, step, name);
  const { main_images: main, detail_images: detail } = order;
  if (step === 'white_bg') {
    return `将参考商品整理为干净纯白背景商品图。商品名称或类型：${hint}。保持商品颜色、形状、材质和结构细节，不添加其他商品、文案、边框或水印。`;
  }
  if (step === 'detail_images') {
    return buildDetailMotherPrompt({
      productHint: hint,
      detailCount: PACKAGE_DETAIL_COUNT,
      outputRatio: detail.ratio,
      manualPrompts: detail.promptMode === 'manual' ? detail.manualPrompts : [],
    });
  }
  const manualPrompts = { combined: [main.combinedPrompt], separate: main.schemePrompts }[main.promptMode];
  return buildProductMainMotherPrompt({
    productHint: hint,
    sellingPoints: main.sellingPoints.trim(),
    outputRatio: main.ratio,
    businessMode: order.businessMode,
    promptMode: main.promptMode,
    manualPrompts,
    motherPixelSize,
  });
}

/** The size that a step's picture or collage is asked for: a tier where the service decides the pixels. */
export function packageRequestSize(form: PackageForm, step: PromptStep): string {
  const { model, ratio, resolution } = form[step];
  if (form.engine === 'image_gpt_2_5') return imageModelAspectRatio(form.engine, ratio, resolution);
  return model === 'image_gpt' ? tierPixelSize(ratio, '1K') : '4K';
}

const gridParams = (side: number, ratio: string) => ({
  slice_cols: side,
  slice_rows: side,
  display_output_count: side * side,
  tile_ratio: ratio,
  client_result_flow: 'collage_then_client_slice',
});

function v2StepRequest(
  order: PackageSettings,
  step: PromptStep,
  name: string,
  id: string,
  url: string,
): RegenerateRequest {
  const { ratio, resolution } = order[step];
  const size = packageRequestSize(order, step);
  const side = PACKAGE_GRID_SIDES[step];
  const fields = {
    model: 'image_gpt_2_5',
    business_mode: wireBusinessMode(order.businessMode),
    workspace: PACKAGE_STEP_WORKSPACES[step],
    client_request_id: id,
    output_count: 1,
    aspect_ratio: ratio,
    aspectRatio: size,
    resolution,
    task_type: PACKAGE_TASK_TYPES[step],
    prompt: packagePrompt(order, step, name, size),
    image_refs: [{ role: 'reference_image', url }],
    ...(side && { params: gridParams(side, ratio) }),
  };
  return { submitMethod: 'generation-v2', payload: { ...buildGenerationV2Body(fields, 'quote') } };
}

export const MAIN_PROMPT_MODES: Readonly<Record<string, string>> = {
  auto: 'AI智能匹配',
  combined: '综合填写',
  separate: '分开控制',
};

export const DETAIL_PROMPT_MODES: Readonly<Record<string, string>> = {
  auto: 'AI全自动匹配',
  manual: '自由填写提示词',
};

/** The legacy routes also take the form as it was filled in, without what is typed for another mode. */
function formRecord(
  order: PackageSettings,
  step: 'main_images' | 'detail_images',
  hint: string,
): PlainRecord {
  const { main_images: main, detail_images: detail } = order;
  const numbered = (label: string, texts: readonly string[], isUsed: boolean) =>
    Object.fromEntries(texts.map((text, index) => [`${label}方案${index + 1}提示词`, isUsed ? text : '']));
  if (step === 'detail_images') {
    return {
      生成方式: DETAIL_PROMPT_MODES[detail.promptMode],
      商品名称: hint,
      商品类型: hint,
      输出比例: detail.ratio,
      ...numbered('详情页', detail.manualPrompts, detail.promptMode === 'manual'),
    };
  }
  return {
    提示词模式: MAIN_PROMPT_MODES[main.promptMode],
    商品名称: hint,
    核心卖点: main.promptMode === 'auto' ? main.sellingPoints.trim() : '',
    综合提示词: main.promptMode === 'combined' ? main.combinedPrompt : '',
    ...numbered('主图', main.schemePrompts, main.promptMode === 'separate'),
    输出比例: main.ratio,
  };
}

function legacyStepRequest(
  order: PackageSettings,
  step: PromptStep,
  name: string,
  id: string,
  url: string,
): RegenerateRequest {
  const { model, ratio } = order[step];
  const isGpt = model === 'image_gpt';
  const hint = productHint(order, step, name);
  const prompt = packagePrompt(order, step, name);
  const request = {
    model,
    business_mode: order.businessMode,
    output_count: 1,
    client_request_id: id,
    urls: [url],
  };
  if (step === 'white_bg') {
    // The dedicated route has its own prompt and size.
    if (isGpt)
      return { submitMethod: 'white_bg', payload: { ...request, workspace: 'white', product_type: hint } };
    const payload = {
      ...request,
      workspace: 'white_bg',
      prompt,
      size: '2K',
      resolution: '2K',
      aspectRatio: ratio,
    };
    return { submitMethod: 'generation', payload };
  }

  const side = PACKAGE_GRID_SIDES[step] ?? 1;
  const size = packageRequestSize(order, step);
  const payload = {
    ...request,
    workspace: step === 'main_images' ? 'product' : 'detail',
    size,
    resolution: size,
    aspectRatio: ratio,
    ...(isGpt && { quality: 'high' }),
    prompt,
    user_requirements: prompt,
    params: {
      ...formRecord(order, step, hint),
      ...gridParams(side, ratio),
      legacy_output_count: side * side,
      single_output: false,
      selected_model: model,
      selected_client_model: model,
      output_resolution: size,
      reference_roles: { product: [url] },
    },
  };
  return { submitMethod: step === 'main_images' ? 'generation' : 'detail', payload };
}

/** The request for one picture, on the engine that the form has chosen. */
export function packageRequest(
  order: PackageSettings,
  { step, name, quantity = 1 }: AskedPicture,
  id: string,
  { product, references }: PackageUrls,
): RegenerateRequest {
  const isV2 = order.engine === 'image_gpt_2_5';
  if (step !== 'sku_images') {
    return (isV2 ? v2StepRequest : legacyStepRequest)(order, step, name, id, product);
  }
  const { model, resolution, ratio, templateId, referenceMode } = order.sku_images;
  const payload = buildSkuImageRequest({
    model: isV2 ? 'image_gpt_2_5' : model,
    resolution: isV2 ? resolution : SKU_SIZE_TIER,
    aspectRatio: ratio,
    templateId,
    referenceMode,
    skuQuantity: quantity,
    businessMode: order.businessMode,
    clientRequestId: id,
    productImageUrl: product,
    referenceImageUrls: references,
  });
  return { submitMethod: isV2 ? 'generation-v2' : 'generation', payload };
}
