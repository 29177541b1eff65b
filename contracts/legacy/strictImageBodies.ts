/*
 * Checks image requests field by field and builds new bodies from the accepted values, so unknown
 * fields are dropped. There is one builder each for SKU pictures, plain pictures and Vessa 2.1
 * white backgrounds; legacySubmission picks among them. Each throws a UserRefusal at the first
 * broken rule, before a body exists. Tier and ratio of the first two pass through
 * validateOrdinaryModelSelection, and the body carries its result instead of the raw request
 * values.
 */
import { UserRefusal } from '../errors/customerMessage';
import { hasHttpScheme, safeHttpsUrl } from '../values/addresses';
import { wireBusinessMode } from '../values/businessMode';
import { contentFieldText, recordText } from '../values/fieldText';
import { validateOrdinaryModelSelection } from '../values/imageModels';
import type { PlainRecord } from '../values/records';
import { SKU_REFERENCE_MODES, SKU_TEMPLATES } from '../values/skuChoices';
import { promptOf } from './requestFields';
import { serverWorkspace } from './serverWorkspace';

// Vessa 2.1 and 2.5 take known fields only. A self-contradicting request is refused here, because the service would
// guess and charge for the result.

function refuseIf(isWrong: boolean, message: string): void {
  if (isWrong) throw new UserRefusal(message);
}

/**
 * Counts must be real numbers from 1 to max: with max 12, the text "3", 0, 2.5 and 13 all fail.
 */
const isWholeNumber = (value: unknown, max: number): boolean =>
  typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= max;

/**
 * An id with blanks around it is refused, not trimmed, because the body sends the id exactly as
 * the request gave it.
 */
const isCleanId = (id: unknown): boolean => typeof id === 'string' && id !== '' && id === id.trim();

const isStrictHttpsUrl = (value: unknown): value is string =>
  typeof value === 'string' && value === value.trim() && safeHttpsUrl(value) !== null;

/** The value on which all non-empty aliases of a field agree. */
function agreedText(request: PlainRecord, names: string[], message: string): string {
  // Blank aliases are ignored and equal ones collapse in the Set. Size "2K" with resolution "2K"
  // gives "2K"; "1K" with "2K" leaves two values and is refused; no value at all gives an empty
  // text, for which callers set a default.
  const values = new Set(names.map((name) => contentFieldText(request[name])).filter(Boolean));
  refuseIf(values.size > 1, message);
  return [...values][0] ?? '';
}

const defaultTier = (model: string): string => (model === 'image_vessa2_5' ? '2K' : '1K');

export function skuImageBody(request: PlainRecord, model: string): PlainRecord {
  // Called only for its refusal; the model itself comes in as an argument.
  agreedText(request, ['model', 'model_id'], '图片模型参数不一致');
  refuseIf(request.output_count !== 1, 'SKU 图片一次只支持生成一张');
  refuseIf(!isCleanId(request.client_request_id), '图片请求编号不能为空');
  const tier = agreedText(request, ['size_tier', 'size', 'resolution'], '图片清晰度参数不一致');
  const ratio = agreedText(request, ['aspect_ratio', 'aspectRatio', 'ratio'], '图片比例参数不一致') || '1:1';
  // The ratio 4:5 is open to the other SKU models but not to image_vessa2_5.
  const isOffered = ['1:1', '3:4', '16:9'].includes(ratio) || (ratio === '4:5' && model !== 'image_vessa2_5');
  refuseIf(!isOffered, '当前模型不支持所选 SKU 图片比例');
  const selection = validateOrdinaryModelSelection(model, tier || defaultTier(model), ratio);
  // Independent of output_count: one picture is generated, whatever sku_quantity from 1 to 12 is
  // given.
  refuseIf(!isWholeNumber(request.sku_quantity, 12), 'SKU 数量必须是 1–12 的整数');
  refuseIf(!SKU_TEMPLATES.includes(request.template_id), 'SKU 画面风格不合法');
  const referenceMode = recordText(request, ['reference_mode'], 'auto');
  refuseIf(!SKU_REFERENCE_MODES.includes(referenceMode), 'SKU 参考方式不合法');
  const product = contentFieldText(request.product_image_url);
  const references: unknown = request.reference_image_urls;
  // The reference list may be empty but must be present. The product address was trimmed above,
  // while references with blanks around them are refused.
  if (
    !Array.isArray(references) ||
    references.length > 3 ||
    ![product, ...references].every(isStrictHttpsUrl)
  ) {
    throw new UserRefusal('SKU 商品图和参考图必须是已上传的 HTTPS 地址，参考图最多 3 张');
  }
  const urls = [product, ...references];
  // A given urls must equal the product followed by the references, in that order: product a with
  // references [b, c] accepts [a, b, c] but not [b, a, c]. A missing urls counts as agreeing.
  const isListedOtherwise = JSON.stringify(request.urls ?? urls) !== JSON.stringify(urls);
  refuseIf(isListedOtherwise, 'SKU 图片链接参数不一致');
  return {
    model,
    business_mode: wireBusinessMode(request.business_mode),
    workspace: 'image',
    task_type: 'sku_image',
    output_count: 1,
    client_request_id: request.client_request_id,
    sku_quantity: request.sku_quantity,
    template_id: request.template_id,
    reference_mode: referenceMode,
    product_image_url: product,
    reference_image_urls: references,
    urls,
    size_tier: selection.resolution,
    aspect_ratio: selection.ratio,
  };
}

const PLAIN_WORKSPACES = ['poster', 'product', 'product_main', 'batch', 'multi_image'];

/** Pictures of Vessa2.1 and Vessa2.5, including white backgrounds of the latter. */
export function plainImageBody(
  request: PlainRecord,
  model: 'image_nanoBanana2_1' | 'image_vessa2_5',
): PlainRecord {
  const isVessa25 = model === 'image_vessa2_5';
  const workspace = contentFieldText(request.workspace);
  const isWhiteBackground = isVessa25 && workspace === 'white_bg';
  // The caller also matches on model_id, so a different id can still stand in model; that
  // contradiction ends here.
  refuseIf(Boolean(request.model) && request.model !== model, '图片模型参数不一致');
  refuseIf(
    !PLAIN_WORKSPACES.includes(workspace) && !isWhiteBackground,
    isVessa25
      ? 'Vessa2.5 仅支持普通图片、商品主图、套图和白底图生成'
      : 'Vessa2.1 普通图片仅支持海报、商品主图和套图生成',
  );
  const prompt = promptOf(request);
  refuseIf(!prompt, '请先输入图片提示词');
  refuseIf(!isCleanId(request.client_request_id), '图片请求编号不能为空');
  const tier = agreedText(request, ['size', 'resolution'], '图片清晰度参数不一致');
  // The field ratio is only a fallback and isn't compared: aspectRatio "3:4" with ratio "1:1"
  // gives 3:4.
  const ratio =
    agreedText(request, ['aspectRatio', 'aspect_ratio'], '图片比例参数不一致') ||
    recordText(request, ['ratio'], '1:1');
  const selection = validateOrdinaryModelSelection(model, tier || defaultTier(model), ratio);
  if (isWhiteBackground) {
    // The request must name the resolution 2K itself; the default tier doesn't satisfy this. A
    // missing ratio does pass, since it has become 1:1 above.
    const isFixedSize = selection.resolution === '2K' && request.resolution === '2K' && ratio === '1:1';
    refuseIf(!isFixedSize, 'Vessa2.5 白底图只支持 2K、1:1');
  }
  const isMultiImage = workspace === 'multi_image';
  refuseIf(
    !isWholeNumber(request.output_count, isMultiImage ? 10 : 1),
    isMultiImage ? '图片张数必须为 1–10 张' : '当前图片工作流只支持单张提交',
  );
  const { urls } = request;
  // Plain pictures may come with an empty list, that is, without any reference, but a white
  // background needs exactly one picture.
  if (!Array.isArray(urls) || (isWhiteBackground && urls.length !== 1) || !urls.every(isStrictHttpsUrl)) {
    throw new UserRefusal('参考图片必须是已上传的 HTTPS 地址');
  }
  // The workspace is renamed only after the checks, which use the page's names: "product" goes out
  // as "product_main".
  return {
    model,
    business_mode: wireBusinessMode(request.business_mode),
    workspace: serverWorkspace(workspace),
    output_count: request.output_count,
    client_request_id: request.client_request_id,
    prompt,
    urls,
    size: selection.resolution,
    aspectRatio: selection.ratio,
  };
}

/**
 * No aliases or defaults apply here: size and resolution must both be "2K" and aspectRatio "1:1",
 * or the request is refused. All rules share one message.
 */
export function vessa21WhiteBackgroundBody(request: PlainRecord): PlainRecord {
  const { output_count, size, resolution, aspectRatio, client_request_id, prompt, urls } = request;
  const isFixedSize = size === '2K' && resolution === '2K' && aspectRatio === '1:1';
  // Trimming serves the test for blank texts only; both values are sent as they came.
  const isNamed = contentFieldText(client_request_id) !== '' && contentFieldText(prompt) !== '';
  const hasOnePicture =
    Array.isArray(urls) && urls.length === 1 && typeof urls[0] === 'string' && hasHttpScheme(urls[0]);
  refuseIf(
    output_count !== 1 || !isFixedSize || !isNamed || !hasOnePicture,
    'Vessa2.1 白底图只支持单张商品图、2K、1:1，请重新确认参数',
  );
  return {
    model: 'image_nanoBanana2_1',
    business_mode: wireBusinessMode(request.business_mode),
    workspace: 'white_bg',
    output_count: 1,
    client_request_id,
    prompt,
    urls,
    size: '2K',
    aspectRatio: '1:1',
  };
}
