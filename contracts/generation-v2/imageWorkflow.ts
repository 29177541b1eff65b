/*
 * Finds the workflow an image request belongs to, makes sure it carries no field of another one,
 * and returns the checked fields for the body. Buyer show requests branch off first. For the rest,
 * the pair of workspace and task is looked up: a registered pair goes to its dedicated builder,
 * and any other pair goes to the ordinary one, which refuses combinations it does not know.
 * Builders fill in defaults and return new records.
 */
import { UserRefusal } from '../errors/customerMessage';
import { type PlainRecord, record } from '../values/records';
import { SKU_REFERENCE_MODES, SKU_TEMPLATES } from '../values/skuChoices';
import { ecommerceSetFields } from './ecommerceSetFields';
import {
  allowedKeys,
  type ImageMetadata,
  imageMetadata,
  isGiven,
  isIntegerWithin,
  workflowAsset,
  workflowText,
} from './fieldChecks';

/**
 * Each image workflow has its own inputs. A field that belongs to another one is refused, never dropped:
 * silently dropping it would make a picture that the user didn't ask for, and charge for it.
 */

const skuKeys = [
  'sku_quantity',
  'template_id',
  'reference_mode',
  'product_image_ref',
  'reference_image_refs',
  'selling_points',
];
/**
 * Buyer show uses reference_roles as well, with other role names, and handles that field on its
 * own path.
 */
const hotCloneKeys = ['reference_roles', 'user_requirements'];
const ecommerceKeys = ['analysis_id', 'input_mode', 'assets', 'mode', 'items', 'format'];

/** The fields that only workflows with inputs of their own may carry. */
export const imageWorkflowKeys: readonly string[] = [...hotCloneKeys, ...skuKeys, ...ecommerceKeys];

/**
 * The one flow accepted for pictures that hold a grid.
 */
const COLLAGE_FLOW = 'collage_then_client_slice';

/** The fields that the workflow of a request adds to its body, in their order. */
export function imageWorkflow(input: PlainRecord, outputCount: number): PlainRecord {
  // A missing or null task means the ordinary workflow of the workspace.
  const task = input.task_type ?? '';
  if (typeof task !== 'string') throw new UserRefusal('图片任务类型格式不正确');
  // Either half of the pair leads here, so a mismatch gets the buyer show refusal. This has to
  // precede the check for foreign fields, which would reject the reference_roles that a buyer show
  // needs.
  if (input.workspace === 'buyer_show' || task === 'buyer_show') return buyerShowFields(input, outputCount);

  const workflow = `${input.workspace}/${task}`;
  const own = dedicatedKeys.get(workflow);
  // Without a registered pair every dedicated field is foreign, so a poster request with
  // sku_quantity is refused.
  const foreign = imageWorkflowKeys.filter((key) => !own?.includes(key));
  if (foreign.some((key) => isGiven(input, key))) {
    throw new UserRefusal('专用工作流字段不能用于其他图片业务');
  }
  const params = imageMetadata(input.params);
  if (!own) return ordinaryFields(input, task, outputCount, params);

  // An empty params record is tolerated, and fields set to undefined do not count, since
  // imageMetadata leaves them out.
  const hasParams = params !== undefined && Object.keys(params).length > 0;
  if (isGiven(input, 'image_refs') || isGiven(input, 'urls') || hasParams) {
    throw new UserRefusal('专用工作流不能混用普通素材或内部参数');
  }
  // Of the dedicated workflows, only the hot clone may bring a prompt text of its own.
  if (task !== 'hot_clone_image' && isGiven(input, 'prompt') && input.prompt !== '') {
    throw new UserRefusal('该工作流提示词由服务端模板或套图items提供，不允许顶层prompt');
  }
  // Sets leave before the single-picture rule, because they make one picture for each item.
  if (task === 'ecommerce_set') return ecommerceSetFields(input, outputCount);
  if (outputCount !== 1) throw new UserRefusal('专用图片工作流每个请求只能生成一张图片');
  return task === 'sku_image' ? skuFields(input) : hotCloneFields(input);
}

/** By workspace and task. */
const dedicatedKeys: ReadonlyMap<string, readonly string[]> = new Map([
  ['image/sku_image', skuKeys],
  ['poster/hot_clone_image', hotCloneKeys],
  ['multi_image/ecommerce_set', ecommerceKeys],
]);

/**
 * Both bounds are included, and a value that is not an array gives false.
 */
const isShortList = (value: unknown, minimum: number, maximum: number): value is unknown[] =>
  Array.isArray(value) && value.length >= minimum && value.length <= maximum;

/** Tile ratios stay as given; they only must not be blank. */
function checkTileRatios(params: ImageMetadata, label: string): void {
  // The text that workflowText returns is ignored and only its refusal matters, so surrounding
  // spaces stay in the params. A ratio given as a number is refused.
  for (const key of ['tile_ratio', 'tile_aspect_ratio']) {
    if (isGiven(params, key)) workflowText(params[key], label, true);
  }
}

function buyerShowFields(input: PlainRecord, outputCount: number): PlainRecord {
  if (input.workspace !== 'buyer_show' || input.task_type !== 'buyer_show' || outputCount !== 1) {
    throw new UserRefusal('买家秀必须使用独立工作流并生成一张母图');
  }
  // Takes the one dedicated field that a buyer show owns out of the list; user_requirements, for
  // example, remains foreign.
  const foreign = ['image_refs', 'urls', ...imageWorkflowKeys].filter((key) => key !== 'reference_roles');
  if (foreign.some((key) => isGiven(input, key))) {
    throw new UserRefusal('买家秀只接受商品图和买家参考图角色');
  }
  const roles = record(input.reference_roles);
  if (!roles) throw new UserRefusal('请上传买家秀商品图');
  allowedKeys(roles, ['product', 'buyer_reference']);
  const { product, buyer_reference: reference } = roles;
  // Exactly one product is needed. The buyer reference may be missing, an empty list or a single
  // asset, but null is refused.
  if (!isShortList(product, 1, 1) || (reference !== undefined && !isShortList(reference, 0, 1))) {
    throw new UserRefusal('买家秀需要一张商品图及最多一张买家参考图');
  }
  const params = imageMetadata(input.params);
  // The flow must be stated here; it is not filled in as it is for detail pictures.
  if (!params || !isFourTiles(params) || params.client_result_flow !== COLLAGE_FLOW) {
    throw new UserRefusal('买家秀母图必须使用 2×2 四切');
  }
  checkTileRatios(params, '买家秀切片比例');
  return {
    task_type: 'buyer_show',
    reference_roles: {
      product: product.map(workflowAsset),
      ...(reference !== undefined && { buyer_reference: reference.map(workflowAsset) }),
    },
    params,
  };
}

function skuFields(input: PlainRecord): PlainRecord {
  const quantity = input.sku_quantity;
  const template = input.template_id ?? 'minimal_premium';
  const mode = input.reference_mode ?? 'auto';
  const references = input.reference_image_refs ?? [];
  const sellingPoints = input.selling_points ?? [];
  // This number is separate from the output count: a quantity of 3 still goes with a request for
  // one picture. It must be a number, so "3" is refused.
  if (!isIntegerWithin(quantity, 1, 12)) throw new UserRefusal('sku_quantity必须为1–12整数');
  if (!SKU_TEMPLATES.includes(template)) throw new UserRefusal('SKU模板不受支持');
  if (!SKU_REFERENCE_MODES.includes(mode)) throw new UserRefusal('SKU参考模式不受支持');
  if (!isShortList(references, 0, 3)) throw new UserRefusal('SKU参考素材最多三项');
  // Wrapping a single text in a list lets one check cover both shapes. The result keeps the shape
  // that was given: a text stays a text, a list becomes a copied list.
  const points: unknown[] = Array.isArray(sellingPoints) ? [...sellingPoints] : [sellingPoints];
  if (!points.every((point) => typeof point === 'string')) {
    throw new UserRefusal('SKU卖点必须为字符串或字符串数组');
  }
  return {
    task_type: 'sku_image',
    sku_quantity: quantity,
    template_id: template,
    reference_mode: mode,
    product_image_ref: workflowAsset(input.product_image_ref),
    reference_image_refs: references.map(workflowAsset),
    selling_points: Array.isArray(sellingPoints) ? points : sellingPoints,
  };
}

function hotCloneFields(input: PlainRecord): PlainRecord {
  const roles = record(input.reference_roles);
  const bothRoles = ['own_product', 'hot_reference'];
  // Two keys in total with both roles given leaves no room for a third, not even one whose value
  // is undefined.
  if (!roles || Object.keys(roles).length !== 2 || !bothRoles.every((role) => isGiven(roles, role))) {
    throw new UserRefusal('复刻需要自有商品和爆款参考两个角色');
  }
  const oneAsset = (value: unknown) => {
    if (!isShortList(value, 1, 1)) throw new UserRefusal('每个复刻角色恰好需要一张素材');
    return value.map(workflowAsset);
  };
  // The requirements appear only when given, and trimmed: ' 保留构图 ' becomes '保留构图'.
  return {
    task_type: 'hot_clone_image',
    reference_roles: {
      own_product: oneAsset(roles.own_product),
      hot_reference: oneAsset(roles.hot_reference),
    },
    ...(isGiven(input, 'user_requirements') && {
      user_requirements: workflowText(input.user_requirements, '复刻要求'),
    }),
  };
}

function ordinaryFields(
  { workspace }: PlainRecord,
  task: string,
  outputCount: number,
  params: ImageMetadata | undefined,
): PlainRecord {
  const isDetail = workspace === 'detail';
  const expectedTask = isDetail ? 'detail_collage' : workspace;
  // A detail request must name detail_collage, while the others may omit the task or repeat their
  // workspace. So poster without a task passes and poster with multi_image fails. The image
  // workspace has no ordinary workflow and is refused whatever the task.
  if (workspace === 'image' || (task === '' ? isDetail : task !== expectedTask)) {
    throw new UserRefusal('图片工作区与任务类型不一致');
  }
  if (workspace !== 'multi_image' && outputCount !== 1) {
    throw new UserRefusal('此图片工作流每个请求只能生成一张图片');
  }
  // The caller allows up to 12 for the sake of sets, so ordinary requests need this lower limit.
  if (outputCount > 10) throw new UserRefusal('普通多图每个请求最多十张图片');
  const taskField = task === '' ? {} : { task_type: task };
  if (isDetail || workspace === 'product_main') {
    return { ...taskField, params: collageParams(isDetail, params) };
  }
  if (params && Object.keys(params).length > 0) throw new UserRefusal('当前工作流不接受母图或高速参数');
  return taskField;
}

/**
 * Strict comparison with numbers: a grid given as texts, such as "2", does not match.
 */
const isFourTiles = ({ slice_rows, slice_cols, display_output_count }: ImageMetadata): boolean =>
  slice_rows === 2 && slice_cols === 2 && display_output_count === 4;

/** Detail pictures hold three columns and two or three rows. */
const isDetailGrid = ({ slice_rows, slice_cols, display_output_count }: ImageMetadata): boolean =>
  slice_cols === 3 &&
  ((slice_rows === 2 && display_output_count === 6) || (slice_rows === 3 && display_output_count === 9));

function collageParams(isDetail: boolean, params: ImageMetadata | undefined): ImageMetadata {
  // Missing, fractional or text values are caught here with a message of their own, before the
  // grid itself is judged.
  const grid = [params?.slice_rows, params?.slice_cols, params?.display_output_count];
  if (!params || !grid.every(Number.isInteger)) throw new UserRefusal('母图网格和显示张数必须为整数');
  // A detail request may leave the flow out and gets the registered one; product_main has to state
  // it.
  const flow = params.client_result_flow ?? (isDetail ? COLLAGE_FLOW : undefined);
  if (!(isDetail ? isDetailGrid(params) : isFourTiles(params)) || flow !== COLLAGE_FLOW) {
    throw new UserRefusal('母图需要登记的网格与客户端切片流程');
  }
  checkTileRatios(params, '母图切片比例');
  // The flow is written back, so a detail body that came with 3 rows, 3 columns and 9 tiles but no
  // flow still names it.
  return { ...params, client_result_flow: flow };
}
