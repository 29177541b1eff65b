import { legacySliceSpec } from '../../../contracts/legacy/collageRequests';
import { downloadResultImage, withImageOf } from '../../api/browserImages';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { cutCollage } from '../../tasks/saving/cutCollage';
import type { PreparedImages } from '../../tasks/saving/saveResults';
import { sliceSpecForStoredTask } from '../../tasks/saving/sliceResults';

/** The simplest ratio within half a percent of a size, such as "3:4". */
function simpleRatio(width: number, height: number): string {
  for (let down = 1; ; down += 1) {
    const across = Math.round((down * width) / height);
    if (Math.abs(across / down / (width / height) - 1) < 0.005 || down >= height) return `${across}:${down}`;
  }
}

/** Which legacy collage a workspace makes. The fast main-image route returns separate images. */
function collageKind(workspace: string): string {
  if (/detail|详情/i.test(workspace)) return 'detail';
  return /^product(?:_main(?:_ai)?)?$|主图|四图/i.test(workspace) ? 'product' : '';
}

/**
 * The images of a legacy history record. A collage is cut by the local task's stored request; without one, only known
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
  // Both grids are square, so a tile has the ratio of its collage.
  const tileRatio = await withImageOf(await downloadResultImage(collage), (image) =>
    simpleRatio(image.naturalWidth, image.naturalHeight),
  );
  return cutCollage(collage, { ...legacySliceSpec(kind), tileRatio });
}
