/*
 * Finds a loadable address for one output by one of two routes: a generic result is read from a
 * newly queried task, any other through an access call. Whatever fits neither route ends in a
 * refusal.
 */
import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import { type PoseSubTask, poseResultAccessPath } from '../../../../contracts/pose/PoseTask';
import { isPoseResultUrl } from '../../../../contracts/pose/poseReceipts';
import type { ApiClient } from '../../../api/ApiClient';

export type PoseResultApi = Pick<ApiClient, 'queryPoseTask' | 'getPoseResultAccess'>;

/** Result addresses are short-lived, so each use asks the service for a fresh one. */
export async function resolvePoseResultUrl(
  api: PoseResultApi,
  mainTaskId: string,
  item: PoseSubTask,
): Promise<string> {
  const { subTaskId, genericResultUrl, resultAccessPath } = item;
  if (genericResultUrl) {
    const { subTasks } = await api.queryPoseTask(mainTaskId);
    const url = subTasks.find((each) => each.subTaskId === subTaskId)?.genericResultUrl;
    if (isPoseResultUrl(url)) return url;
  } else if (!resultAccessPath) {
    throw new UserRefusal('图片正在同步');
  } else if (resultAccessPath === poseResultAccessPath(mainTaskId, subTaskId)) {
    return (await api.getPoseResultAccess(mainTaskId, subTaskId)).url;
  }
  throw new UserRefusal('图片结果访问回执无效');
}
