/*
 * Rewrites a loosely typed page request as the body for the older image models. Model, page,
 * count, ratio, prompts and addresses are settled once and gathered in an `ImageOrder`, from which
 * one of four forms makes the fields that differ by kind of picture. Those fields are laid over
 * the common ones, so a form can replace the workspace or supply params of its own. A finished
 * body may come in again as a request, so the choices made here have to hold on a second pass.
 */
import { hasHttpScheme, httpUrlList } from '../values/addresses';
import { wireBusinessMode } from '../values/businessMode';
import { recordText } from '../values/fieldText';
import { normalizePixelSize, sizeTierOf } from '../values/pixelSizes';
import { asPlainObject, type PlainRecord } from '../values/records';
import { normalizeImageRefs } from './assetReferences';
import { filledFields } from './filledFields';
import { paramValue } from './formFields';
import { asksForCollage, isBuyerShow, legacyImagePrompts } from './legacyImagePrompts';
import {
  buildMultiImageParams,
  gatherRequestImageUrls,
  normalizeLegacyImageModel,
  numberField,
  stampModelFields,
  tilePixelSize,
} from './requestFields';
import { serverWorkspace } from './serverWorkspace';

/** What the forms of a body are made from. */
interface ImageOrder {
  request: PlainRecord;
  /**
   * Already stamped with the model fields, and rewritten by `posterParams` for a single picture of
   * the multi-image page; the untouched ones are in `request.params`.
   */
  params: PlainRecord;
  workspace: string;
  isGpt: boolean;
  /**
   * True only for main images and buyer shows; it fixes the count at 1 and makes `gptForm` ignore
   * a pixel size that the request names.
   */
  isCollage: boolean;
  /** A single picture from the multi-image page, submitted to the poster workspace. */
  isSingleOfMultiImage: boolean;
  /**
   * Never empty: after the request and two form fields it falls back to 1:1.
   */
  ratio: string;
  /** What `aspect_ratio` says: the request may name it apart from the ratio. */
  aspectRatio: string;
  urls: string[];
}

/**
 * The body of an image request for `image_gpt`, `image_nanoBanana2` and unlisted models. The service has read
 * sizes, ratios and references under several names over time, so each is given under all of them.
 */
export function legacyImageBody(request: PlainRecord): PlainRecord {
  const model = recordText(request, ['model'], 'image_gpt');
  // Names are compared in lower case, and several of them mean the same model. The body still
  // sends the name as the request wrote it; the normalised one goes only to the params.
  const isGpt = ['image_gpt', 'gpt-image-2', 'gpt2.0', 'gpt2'].includes(model.toLowerCase());
  const ownParams = stampModelFields(asPlainObject(request.params), normalizeLegacyImageModel(model));
  const page = serverWorkspace(request.workspace);
  // The trace may be in the page name or in the params. A poster made from this page still has
  // `client_workspace` set to `multi_image`, so it is recognised again when its body is built a
  // second time.
  const isMultiImage = [
    ...[page, request.workspace, ownParams.client_workspace, ownParams.source_workspace],
    ...[ownParams.task_type, ownParams.mode, ownParams.original_task_type],
  ].some((value) => String(value).includes('multi_image'));
  // A count of 0 becomes 1. The upper limit of 10 holds for the multi-image page only: 12 pictures
  // are sent as 10 there and stay 12 elsewhere.
  const count = Math.max(1, numberField(request, 'output_count'));
  const sentCount = isMultiImage ? Math.min(count, 10) : count;
  const isSingleOfMultiImage = isMultiImage && isGpt && count === 1;
  // Params and workspace have to be final before the ratio, the prompts and the form are worked
  // out, as all of these read them.
  const params = isSingleOfMultiImage ? posterParams(ownParams) : ownParams;
  const workspace = isSingleOfMultiImage ? 'poster' : page;

  const ratio =
    recordText(request, ['aspectRatio', 'aspect_ratio']) ||
    paramValue(params, '输出比例') ||
    paramValue(params, '画面比例', '1:1');
  // Grid fields on other pages do not count. A `detail` request with `slice_rows` 3 gets a prompt
  // that describes a collage but keeps its own output count.
  const isCollage = (workspace === 'product_main' || isBuyerShow(request, params)) && asksForCollage(params);
  const { prompt, requirements } = legacyImagePrompts(request, params, workspace, ratio);
  const refs = normalizeImageRefs(request.image_refs);
  // With `exact_urls` set, only the HTTP addresses in `request.urls` are used, and pictures named
  // by refs or other fields are not gathered.
  const order: ImageOrder = {
    request,
    params,
    workspace,
    isGpt,
    isCollage,
    isSingleOfMultiImage,
    ratio,
    aspectRatio: recordText(request, ['aspect_ratio'], ratio),
    urls: request.exact_urls ? httpUrlList(request.urls) : gatherRequestImageUrls(request, refs),
  };
  // Uses the raw count, so a collage of one or several main images keeps its params, and so does a
  // request for two.
  const isWithoutParams = isDirectMainImage(params, workspace, isGpt && count === 1 && !isCollage);
  // The default applies only where the form returned no params. Of the four forms that is
  // `gptForm`; the other three return their own, which are then sent.
  const { params: sentParams = isWithoutParams ? {} : params, ...form } = formOf(order);
  // The form is spread after the common fields on purpose: `skuForm` relies on this to set the
  // workspace to `image`.
  return {
    business_mode: wireBusinessMode(request.business_mode),
    workspace,
    output_count: isCollage ? 1 : sentCount,
    client_request_id: request.client_request_id,
    ...filledFields({
      prompt,
      prompt_text: request.prompt_text,
      image_refs: refs,
      user_requirements: requirements,
      model,
    }),
    ...form,
    ...filledFields({ params: sentParams }),
  };
}

/**
 * The `original_*` fields keep a value that is already there. On a second pass `task_type` is
 * already `poster`, and without this order the origin would be overwritten with it.
 */
const posterParams = (params: PlainRecord): PlainRecord => ({
  ...params,
  task_type: 'poster',
  mode: 'poster',
  client_workspace: 'multi_image',
  source_workspace: 'multi_image',
  original_task_type: params.original_task_type || params.task_type || 'multi_image',
  original_mode: params.original_mode || params.mode || 'multi_image',
  client_result_flow: 'direct_multi_output',
});

/** One main image of `image_gpt` in its standard mode, which the service takes without params. */
const isDirectMainImage = (params: PlainRecord, workspace: string, isOneGptImage: boolean): boolean =>
  workspace === 'product_main' &&
  isOneGptImage &&
  params.selected_client_model !== 'image_gpt_fast' &&
  params.product_main_gpt_mode !== 'fast' &&
  params.client_result_flow !== 'direct_multi_output';

/**
 * The SKU test comes first because such a request is recognised by its task type, whatever its
 * workspace or model.
 */
function formOf(order: ImageOrder): PlainRecord {
  if ((order.request.task_type || order.params.task_type) === 'sku_image') return skuForm(order);
  if (order.workspace === 'multi_image') return multiImageForm(order);
  return order.isGpt ? gptForm(order) : tierForm(order);
}

/**
 * Each setting is looked up in the request, then in the params, then replaced by a default. The
 * chosen values are written to the body and to its params from one record, so the two agree. A
 * product address without an HTTP scheme gives way to the first gathered one.
 */
function skuForm({ request, params, ratio, aspectRatio, urls }: ImageOrder): PlainRecord {
  const product = recordText(request, ['product_image_url']);
  const references = httpUrlList(request.reference_image_urls);
  const values = {
    reference_mode: request.reference_mode || params.reference_mode || 'auto',
    sku_quantity: request.sku_quantity || params.sku_quantity || 1,
    template_id: request.template_id || params.template_id || 'minimal_premium',
    aspect_ratio: aspectRatio,
    size_tier: request.size_tier || params.size_tier || '1K',
  };
  return {
    workspace: 'image',
    task_type: 'sku_image',
    urls,
    product_image_url: hasHttpScheme(product) ? product : urls[0],
    reference_image_urls: references,
    ...values,
    aspectRatio: ratio,
    params: {
      ...params,
      task_type: 'sku_image',
      mode: 'sku_image',
      ...values,
      reference_image_count: references.length,
    },
  };
}

/** The size or tier that the request names, in any of the places where pages have put it. */
const tierOf = ({ request, params }: ImageOrder): string =>
  recordText(request, ['resolution', 'size']) ||
  ['分辨率', 'size_tier', 'resolution', 'output_resolution']
    .map((part) => paramValue(params, part))
    .find(Boolean) ||
  '4K';

/**
 * `image_url` is undefined for an empty list.
 */
const listedUrls = (urls: string[]): PlainRecord => ({
  image_urls: urls,
  images: urls,
  reference_image_urls: urls,
  image_url: urls[0],
});

function multiImageForm(order: ImageOrder): PlainRecord {
  const { request, params, isGpt, ratio, aspectRatio, urls } = order;
  const tier = tierOf(order);
  const sizes = [params.submit_size, params.resolved_size].map(normalizePixelSize);
  // For `image_gpt` the size to submit comes before the resolved one, and the size worked out from
  // the ratio is the last resort. Other models pass an empty text.
  const gptSize = isGpt ? sizes.find(Boolean) || tilePixelSize(ratio, params) : '';
  // Size and resolution fall back separately. A request with only a `resolution` of 2K gets 2K for
  // both, while one that names two different values keeps both.
  return {
    size: request.size || tier,
    resolution: request.resolution || tier,
    ratio: request.ratio || ratio,
    ...filledFields({ format: request.format, quality: request.quality || (isGpt ? 'high' : '') }),
    aspect_ratio: aspectRatio,
    aspectRatio: ratio,
    urls,
    ...listedUrls(urls),
    params: buildMultiImageParams(params, aspectRatio, gptSize),
  };
}

function gptForm(order: ImageOrder): PlainRecord {
  const { request, params, isCollage, ratio, aspectRatio } = order;
  const named = normalizePixelSize(request.size) || normalizePixelSize(request.resolution);
  // An exact size always wins. A pixel size such as 768x1024 counts for single pictures only; for
  // a collage the size is worked out from ratio and params, since the whole sheet has to fit its
  // tiles.
  const size = recordText(request, ['exact_size']) || (!isCollage && named) || tilePixelSize(ratio, params);
  return {
    size,
    resolution: size,
    aspect_ratio: aspectRatio,
    aspectRatio: ratio,
    quality: request.quality || 'high',
    ...references(order),
  };
}

/**
 * Whatever size was named is reduced to a tier first, and that tier then overwrites the tier
 * fields in the params, so body and params cannot contradict each other. A ratio already in the
 * params is kept.
 */
function tierForm(order: ImageOrder): PlainRecord {
  const { params, ratio, aspectRatio } = order;
  const tier = sizeTierOf(tierOf(order));
  const sizes = { size_tier: tier, resolution: tier, output_resolution: tier };
  return {
    size: tier,
    ...sizes,
    aspect_ratio: aspectRatio,
    aspectRatio: ratio,
    ...references(order),
    params: { ...params, ...sizes, aspect_ratio: params.aspect_ratio || aspectRatio },
  };
}

/**
 * Without pictures only the empty `urls` is sent. The single picture of the multi-image page is
 * the exception and still gets the other lists, though empty.
 */
function references({ urls, workspace, isSingleOfMultiImage }: ImageOrder): PlainRecord {
  if (urls.length === 0 && !isSingleOfMultiImage) return { urls };
  return {
    urls,
    ...listedUrls(urls),
    ...(workspace === 'product_main' ? { product_image_url: urls[0] } : {}),
  };
}
