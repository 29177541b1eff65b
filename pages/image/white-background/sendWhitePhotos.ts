import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { createLimiter } from '../../../contracts/values/createLimiter';
import { taskStatusFromResponse } from '../../api/taskReply';
import { uploadFiles } from '../../api/uploads/uploads';
import { makeClientRequestId } from '../../base/requestIds';
import { newImageRequest, prepareEach } from '../../tasks/generation-v2/newImageRequest';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { type LegacyPageApi, submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import { writeTogether } from '../../tasks/records/generationTaskStore';
import { displayTaskProgress, statusFromService } from '../../tasks/records/taskDisplay';
import { type WhiteOrder, whiteRequest, whiteTask } from './whiteBackgroundOrder';

/** How many photos are uploaded and submitted at a time. */
export const WHITE_BG_CONCURRENCY = 3;

type Uploads = Parameters<typeof uploadFiles>[0];

async function uploadPhoto(api: Uploads, photo: File): Promise<string> {
  const [url] = await uploadFiles(api, [photo], 'product');
  if (!url) throw new UserRefusal('素材上传失败，请稍后重试');
  return url;
}

/**
 * Sends one legacy request per photo. They are independent: a refused photo doesn't stop the others. Resolves when
 * the service has answered all of them; their cards report the rest.
 */
export function sendWhitePhotos(
  api: Uploads & LegacyPageApi,
  order: WhiteOrder,
): Promise<LegacyPageOutcome[]> {
  const inTurn = createLimiter(WHITE_BG_CONCURRENCY);
  const submit = (photo: File, index: number) => {
    const id = makeClientRequestId(`white-${index + 1}`);
    return submitLegacyPageRequest({
      api,
      task: whiteTask(order, photo, id),
      inTurn,
      async prepare(say) {
        const url = await uploadPhoto(api, photo);
        say({ status: '提交白底图任务', progress: 40, message: '正在提交任务' });
        return whiteRequest(order, id, url).payload;
      },
      words: {
        refused: (message) => ({ status: '失败', progress: 100, message }),
        // No further progress updates: the cards don't show them, and each would cost one write per photo.
        polled: (reply, polls) => ({
          status: statusFromService(taskStatusFromResponse(reply)),
          progress: displayTaskProgress(reply, polls),
          message: '',
        }),
        saved: ({ complete, failureMessage }) => ({
          message: complete ? '已自动保存白底图' : failureMessage || '白底图本地保存失败',
        }),
      },
    });
  };
  const submissions = writeTogether(() => order.photos.map(submit));
  return Promise.all(submissions.map(({ answered }) => answered));
}

/** Uploads the photos for Vessa 3.5, and makes one request of each. */
export function prepareWhitePhotos(
  api: Uploads,
  order: WhiteOrder,
  onUploaded: (count: number) => void,
): Promise<PendingImageRequest[]> {
  const batchId = makeClientRequestId('white-gpt25-batch');
  let uploaded = 0;
  const newTask = (photo: File, index: number) =>
    whiteTask(order, photo, makeClientRequestId(`white-gpt25-${index + 1}`));
  return prepareEach(order.photos, WHITE_BG_CONCURRENCY, newTask, async (task, photo) => {
    const url = await uploadPhoto(api, photo).catch((error) => {
      throw new UserRefusal(`商品图上传失败，尚未提交生成：${failureMessage(error).text}`);
    });
    uploaded += 1;
    onUploaded(uploaded);
    return newImageRequest(task, whiteRequest(order, task.id, url), batchId);
  });
}
