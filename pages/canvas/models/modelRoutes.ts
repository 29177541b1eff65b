import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoute, CanvasModelRoutes } from '../../../contracts/canvas/CanvasModelRoutes';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isRetiredVideoModel } from '../../../contracts/video/videoCapabilities';
import { isVisualNode } from '../document/canvasNodes';

/** The image model that lists its options by workflow, and takes only references that this account uploaded. */
export const WORKFLOW_MODEL_KEY = 'image_gpt_2_5';

export const isUsableModel = (
  node: CanvasNode,
  route: CanvasModelRoute | undefined,
): route is CanvasModelRoute =>
  route?.enabled === true && isVisualNode(node) && !(node.type === 'video' && isRetiredVideoModel(route.key));

/** A video model that describes its own fields. */
export const isSchemaModel = (node: CanvasNode, route: CanvasModelRoute | undefined): boolean =>
  node.type === 'video' && Boolean(route?.field_schema);

export function modelsForNode(node: CanvasNode, routes: CanvasModelRoutes | null): CanvasModelRoute[] {
  const listed = routes?.[node.type === 'video' ? 'video' : 'image']?.models;
  const usable = Array.isArray(listed) ? listed.filter((route) => isUsableModel(node, route)) : [];
  const hasNewerOmni = usable.some(({ key }) => key === 'video_google_omni');
  return usable.filter(({ key }) => !(hasNewerOmni && key === 'video_omni'));
}

/** A model that names no limit takes no reference images. */
export function checkReferenceImages(
  route: CanvasModelRoute | undefined,
  sources: readonly CanvasNode[],
  newImages: number,
): void {
  const limit = Number(route?.limits?.max_reference_images ?? route?.limits?.max_image_count ?? 0);
  const count = sources.filter(({ type }) => type === 'image').length + newImages;
  if (count > 0 && !(limit >= 1)) throw new UserRefusal('当前模型未开放参考图');
  if (count > limit) throw new UserRefusal(`参考图最多 ${limit} 张，请减少图片数量`);
}

export function modelPriceLabel(route: CanvasModelRoute): string {
  if (route.key === WORKFLOW_MODEL_KEY) return '按服务端报价';
  const points = route.points_per_second;
  if (typeof points === 'number' && points > 0) return `${points} 点/秒`;
  return /按\s*[\d.]+\s*点\/秒/.exec(route.charge_rule ?? '')?.[0] ?? '';
}
