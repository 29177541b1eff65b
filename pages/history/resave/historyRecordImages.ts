import { legacySliceSpec } from '../../../contracts/legacy/collageRequests';
import { downloadResultImage, withImageOf } from '../../api/browserImages';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { cutCollage } from '../../tasks/saving/cutCollage';
import type { PreparedImages } from '../../tasks/saving/saveResults';
import { sliceSpecForStoredTask } from '../../tasks/saving/sliceResults';

/** The simplest ratio within one percent of a size, such as "3:4". Vessa 3.5 draws 1:3 as 688 x 2048. */
function simpleRatio(width: number, height: number): string {
  for (let down = 1; ; down += 1) {
    const across = Math.round((down * width) / height);
    if (Math.abs(across / down / (width / height) - 1) < 0.01 || down >= height) return `${across}:${down}`;
  }
}

/** Which collage a workspace makes. The fast main-image route returns separate images. */
function collageKind(workspace: string): string {
  if (/detail|详情/i.test(workspace)) return 'detail';
  if (/buyer|买家秀/i.test(workspace)) return 'buyer_show';
  return /^product(?:_main(?:_ai)?)?$|主图|四图/i.test(workspace) ? 'product' : '';
}

/**
 * The images of a history record. A collage is cut by the local task's stored request; without one, only known
 * collages are cut, at their own ratio. Everything else is saved whole.
 */
export async function historyRecordImages(
  urls: string[],
  workspace: string,
  local?: GenerationTask,
): Promise<PreparedImages> {
  const [collage] = urls;
  if (!collage || urls.length > 1) return urls;
  if (local?.regenerateRequest) {
    const spec = sliceSpecForStoredTask(local);
    return spec.singleOutput ? urls : cutCollage(collage, spec);
  }
  const kind = collageKind(workspace);
  if (!kind) return urls;
  // All grids are square, so a tile has the ratio of its collage.
  const tileRatio = await withImageOf(await downloadResultImage(collage), (image) =>
    simpleRatio(image.naturalWidth, image.naturalHeight),
  );
  return cutCollage(collage, { ...legacySliceSpec(kind), tileRatio });
}
