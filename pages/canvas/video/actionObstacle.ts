import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasDerivativeActions } from '../../../contracts/canvas/CanvasModelRoutes';
import { nodeDownloadUrl } from '../document/canvasNodes';

/** Why a derivative action can't be applied to a video; empty when it can. */
export function actionObstacle(
  offer: CanvasDerivativeActions[string] | undefined,
  node: CanvasNode,
  isBusy: boolean,
  unavailable = '视频处理暂不可用',
): string {
  const hasMedia = nodeDownloadUrl(node) !== '';
  if (offer?.available === true && hasMedia && !isBusy) return '';
  return offer?.reason || (isBusy && '处理中，请稍候') || (hasMedia ? unavailable : '暂无可处理的视频素材');
}
