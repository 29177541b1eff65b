/*
 * Turns the raw fields of an image set request into the checked fields of its body, throwing a
 * UserRefusal at the first broken rule. The input mode is settled first, then the choices for the
 * whole set, then the items. Manual assets come last, because the tags of the checked items are
 * compared with them. The result is a new record, and the input is left unchanged.
 */
import { UserRefusal } from '../errors/customerMessage';
import { type PlainRecord, record } from '../values/records';
import { allowedKeys, assetSource, isGiven, isIntegerWithin, workflowText } from './fieldChecks';

/**
 * An image set: one picture for each item. Its texts come from an analysis of the service, or, in manual mode,
 * from the user, whose items then point at the uploaded pictures by tags such as "@图片1".
 */

const ASSET_ROLES: readonly unknown[] = ['product', 'model', 'scene', 'style', 'reference'];

const isReferenceTag = (value: unknown): value is string =>
  typeof value === 'string' && /^@图片[1-9]$/.test(value);

export function ecommerceSetFields(input: PlainRecord, outputCount: number): PlainRecord {
  // Giving the field at all counts as choosing manual mode, so null is refused below rather than
  // read as analysis mode.
  const isManual = isGiven(input, 'input_mode');
  if (isManual && input.input_mode !== 'manual') throw new UserRefusal('套图输入模式不受支持');
  if (isManual && isGiven(input, 'analysis_id')) throw new UserRefusal('手动套图不能混用分析标识');
  if (!isManual && isGiven(input, 'assets')) throw new UserRefusal('分析套图不能混用手动素材');
  const analysisId = isManual ? '' : workflowText(input.analysis_id, '分析标识', true);
  if (analysisId.length > 80) throw new UserRefusal('分析标识超过80字符');
  if (input.mode !== 'main_image_set' && input.mode !== 'detail_page_set') {
    throw new UserRefusal('套图分析模式不受支持');
  }
  const format = input.format ?? 'jpeg';
  if (format !== 'jpeg' && format !== 'png') throw new UserRefusal('套图格式仅支持jpeg/png');
  // The caller has already limited outputCount to 1–12, so only equality is checked here.
  if (!Array.isArray(input.items) || input.items.length !== outputCount) {
    throw new UserRefusal('套图items与输出数必须一致，仅支持1–12张');
  }
  const items = ecommerceItems(input.items);
  return {
    task_type: 'ecommerce_set',
    ...(isManual
      ? { input_mode: 'manual', assets: manualAssets(input.assets, items) }
      : { analysis_id: analysisId }),
    mode: input.mode,
    format,
    items,
  };
}

/**
 * Items keep the order they came in. Being unique and within 1 to the item count, the indexes
 * cover that range without gaps: 2, 1 passes, while 1, 3, 3 fails at the repeated 3.
 */
function ecommerceItems(values: unknown[]) {
  const indexes = new Set<unknown>();
  return values.map((value) => {
    const item = record(value);
    if (!item) throw new UserRefusal('套图item格式不正确');
    allowedKeys(item, ['index', 'image_type', 'ratio', 'references', 'prompt', 'negative_prompt']);
    const { index, ratio } = item;
    if (!isIntegerWithin(index, 1, values.length) || indexes.has(index)) {
      throw new UserRefusal('套图index必须为范围内唯一整数');
    }
    indexes.add(index);
    if (ratio !== '1:1' && ratio !== '4:5' && ratio !== '3:4') {
      throw new UserRefusal('套图比例仅支持1:1、4:5、3:4');
    }
    // Missing references become an empty list, which an analysis set accepts but manualAssets
    // later refuses.
    const references = item.references ?? [];
    if (!Array.isArray(references) || !references.every(isReferenceTag) || hasDuplicates(references)) {
      throw new UserRefusal('套图引用必须为不重复的@图片1至@图片9标签');
    }
    return {
      index,
      image_type: workflowText(item.image_type, '套图图片类型', true),
      ratio,
      references: [...references],
      prompt: workflowText(item.prompt, '套图提示词', true),
      negative_prompt: workflowText(item.negative_prompt ?? '', '套图负面提示词'),
    };
  });
}

const hasDuplicates = (values: unknown[]): boolean => new Set(values).size < values.length;

/** The uploaded pictures. Each item must show the product, and point only at pictures of this request. */
function manualAssets(value: unknown, items: { references: string[] }[]): PlainRecord[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > 9) {
    throw new UserRefusal('手动套图必须上传1–9张素材，且至少一张商品图');
  }
  // Filled while the assets are mapped, this finds repeated tags, and it must be complete before
  // the items are checked against it.
  const roleByTag = new Map<string, unknown>();
  const assets = value.map((entry) => {
    const asset = record(entry);
    if (!asset) throw new UserRefusal('手动套图素材格式不正确');
    allowedKeys(asset, ['asset_id', 'url', 'role', 'token']);
    const { role, token } = asset;
    if (!ASSET_ROLES.includes(role) || !isReferenceTag(token) || roleByTag.has(token)) {
      throw new UserRefusal('手动套图素材角色或引用标签无效');
    }
    roleByTag.set(token, role);
    return { ...assetSource(asset), role, token };
  });
  // With 1 as product and 2 as scene, an item naming only 2 fails for lack of a product, and one
  // naming 1 and 3 fails because 3 was not uploaded. An asset that no item names is accepted.
  const isSound = items.every(
    ({ references }) =>
      references.every((tag) => roleByTag.has(tag)) &&
      references.some((tag) => roleByTag.get(tag) === 'product'),
  );
  if (!isSound) throw new UserRefusal('手动套图每张都需要引用已上传的商品图，且其它引用必须属于本次素材');
  return assets;
}
