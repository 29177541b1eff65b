import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { legacySliceSpec } from '../../../contracts/legacy/collageRequests';
import { numberField } from '../../../contracts/legacy/requestFields';
import { makeDirectOutputSpec, type SliceGrid, type SliceSpec } from '../../../contracts/values/collage';
import { recordText } from '../../../contracts/values/fieldText';
import { aspectRatioFromOutputSize } from '../../../contracts/values/pixelSizes';
import { asPlainObject } from '../../../contracts/values/records';
import { resultUrlsFromResponse } from '../../api/taskReply';
import type { GenerationTask } from '../records/GenerationTask';
import { cutCollage } from './cutCollage';
import { isStoredProductGptFastTask } from './isStoredProductGptFastTask';
import type { PreparedImages } from './saveResults';

/** The pictures of a finished task: as they came, or cut from the collage that they came in. */
export async function slicedImagesFromResult(reply: unknown, spec: SliceSpec): Promise<PreparedImages> {
  const addresses = resultUrlsFromResponse(reply);
  const [collage] = addresses;
  if (!collage) return [];
  return spec.singleOutput
    ? addresses.slice(0, spec.displayOutputCount || undefined)
    : cutCollage(collage, spec);
}

/** The slicing of a stored request's collage; nothing when it has no grid. */
function storedCollageSpec({ regenerateRequest }: GenerationTask): SliceSpec | null {
  const body = asPlainObject(regenerateRequest?.payload);
  const params = asPlainObject(body.params);
  const [rows, cols] = [numberField(params, 'slice_rows'), numberField(params, 'slice_cols')];
  if (rows * cols < 2) return null;
  const usual = legacySliceSpec(recordText(body, ['workspace'], 'product'));
  const ratio = recordText(params, ['tile_ratio', 'tile_aspect_ratio']) || recordText(body, ['aspect_ratio']);
  return {
    ...usual,
    rows,
    cols,
    displayOutputCount: numberField(params, 'display_output_count') || rows * cols,
    tileRatio: ratio || usual.tileRatio,
    singleOutput: false,
  };
}

/**
 * Cuts the collage of a finished request by the grid that was stored with it. The caller names the grids that its
 * page asks for, and what to say when it is another, or when tiles are missing.
 */
export async function sliceMotherImage(
  task: GenerationTask,
  reply: unknown,
  expected: { grids: readonly SliceGrid[]; otherGrid: string; missingTiles: string },
): Promise<PreparedImages> {
  const spec = storedCollageSpec(task);
  const isExpected = expected.grids.some(({ rows, cols }) => rows === spec?.rows && cols === spec.cols);
  if (!spec || !isExpected || spec.displayOutputCount !== spec.rows * spec.cols) {
    throw new UserRefusal(expected.otherGrid);
  }
  const images = await slicedImagesFromResult(reply, spec);
  if (images.length !== spec.displayOutputCount) throw new UserRefusal(expected.missingTiles);
  return images;
}

/** The page that determines a record's result type. Batch lines are classified by what they generate. */
function resultPage({ page = 'product', workspace }: GenerationTask): string {
  if (page !== 'batch') return page === 'product_main_ai' ? 'product' : page;
  if (workspace.includes('详情')) return 'detail';
  return /白底|视频|单图|买家秀|SKU|多图/.test(workspace) ? page : 'product';
}

/** How the results of a stored task become its pictures. */
export function sliceSpecForStoredTask(task: GenerationTask, reply?: unknown): SliceSpec {
  const count = Math.max(1, Number(task.outputCount) || 1);
  if (isStoredProductGptFastTask(task, reply)) {
    const ratio = aspectRatioFromOutputSize(task.targetOutputSize ?? '') || '1:1';
    return makeDirectOutputSpec({ count, ratio, baseName: 'product_fast_result' });
  }
  const page = resultPage(task);
  const isCollagePage = ['product', 'detail', 'buyer_show'].includes(page);
  return (
    storedCollageSpec(task) ??
    (isCollagePage
      ? // Buyer-show photos are cut whole, so nobody needs to know which ratio was chosen.
        { ...legacySliceSpec(page), ...(page === 'buyer_show' && { tileRatio: '' }) }
      : makeDirectOutputSpec({ count, ratio: '1:1', baseName: `${page}_result` }))
  );
}

/** A finished task's pictures, sliced as its record specifies. */
export async function storedTaskImages(task: GenerationTask, reply: unknown): Promise<PreparedImages> {
  const { page, resultIndex, generationRoute } = task;
  const addresses = resultUrlsFromResponse(reply);
  if (page === 'video') return addresses;
  if (page === 'multi_image' && resultIndex !== undefined && !generationRoute) {
    return addresses.slice(resultIndex, resultIndex + 1);
  }
  return slicedImagesFromResult(reply, sliceSpecForStoredTask(task, reply));
}
