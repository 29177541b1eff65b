import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { resultUrlsFromResponse } from '../../api/taskReply';
import type { PrepareResult } from '../../tasks/generation-v2/settleImageRequest';
import { sliceMotherImage } from '../../tasks/saving/sliceResults';

const MAIN_GRIDS = [{ rows: 2, cols: 2 }];
const DETAIL_GRIDS = [2, 3].map((rows) => ({ rows, cols: 3 }));

export const preparePackageResult: PrepareResult = async (task, reply) => {
  if (task.regenerateRequest.submitMethod !== 'generation-v2')
    throw new UserRefusal('任务参数不完整，请联系支持');
  if (task.clientResultFlow === 'single_output') return resultUrlsFromResponse(reply).slice(0, 1);
  return sliceMotherImage(task, reply, {
    grids: task.regenerateRequest.payload.workspace === 'detail' ? DETAIL_GRIDS : MAIN_GRIDS,
    otherGrid: '原母图网格不完整，请保留原任务',
    missingTiles: `原母图尚未完整切成 ${task.outputCount} 张，请重新保存，不必重新生成`,
  });
};
