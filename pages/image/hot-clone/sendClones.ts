import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { uploadFiles } from '../../api/uploads/uploads';
import { makeClientRequestId } from '../../base/requestIds';
import { newImageRequest, prepareEach } from '../../tasks/generation-v2/newImageRequest';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { type LegacyPageApi, submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import { refreshSplitTasks } from '../../tasks/legacy/refreshSplitTasks';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { type CloneOrder, cloneRequest, cloneTask } from './cloneOrder';

type Uploads = Parameters<typeof uploadFiles>[0];

async function upload(api: Uploads, file: File, kind: 'product' | 'reference'): Promise<string> {
  const [url] = await uploadFiles(api, [file], kind);
  if (!url) throw new UserRefusal('复刻素材上传未完整返回，请检查后重试');
  return url;
}

/** The summary record of one click. Its status is derived from its requests' records. */
function summaryTask(order: CloneOrder, first: File): GenerationTask {
  const id = makeClientRequestId(`${order.businessMode}-hot_clone`);
  return {
    ...cloneTask(order, first, { id, place: 1 }),
    title: order.title,
    outputCount: String(order.references.length),
    details: { taskRole: 'split_summary', 计费展示: '见独立子任务' },
  };
}

/**
 * Sends one Vessa 3.0 request per reference. They are independent: one failure doesn't stop the others. Resolves
 * when the service has answered all of them; their cards report the rest.
 */
export function sendClones(api: Uploads & LegacyPageApi, order: CloneOrder): Promise<LegacyPageOutcome[]> {
  const { businessMode, references } = order;
  const count = references.length;
  const [first] = references;
  const summary = first && count > 1 ? summaryTask(order, first) : undefined;
  if (summary) upsertGenerationTask(summary);
  const product = upload(api, order.product, 'product');

  const submissions = references.map((reference, index) => {
    const place = index + 1;
    const id = makeClientRequestId(`${businessMode}-hot_clone-${place}`);
    const task = cloneTask(order, reference, { id, place });
    const split = summary && {
      parentRequestId: summary.id,
      sourceIndex: String(index),
      taskRole: 'split_child',
    };
    const submission = submitLegacyPageRequest({
      api,
      task: { ...task, details: { ...task.details, ...split } },
      async prepare(say) {
        const urls = await Promise.all([upload(api, reference, 'reference'), product]);
        say({ status: '提交中', progress: 30, message: '正在提交任务' });
        return cloneRequest(order, id, { urls, place, count }).payload;
      },
      words: {
        notStored: '无法保存复刻任务恢复记录，本次未提交；请检查本地存储后重试',
        noResultYet: '图片正在同步',
      },
    });
    for (const step of [submission.answered, submission.ended]) void step.then(() => refreshSplitTasks());
    return submission.answered;
  });
  return Promise.all(submissions);
}

/** Uploads the pictures for Vessa 3.5, and makes one request a reference. */
export async function prepareClones(api: Uploads, order: CloneOrder): Promise<PendingImageRequest[]> {
  const product = await upload(api, order.product, 'product');
  const batchId = makeClientRequestId('hot-clone-gpt25-batch');
  const count = order.references.length;
  const newTask = (reference: File, index: number) =>
    cloneTask(order, reference, {
      id: makeClientRequestId(`hot-clone-gpt25-${index + 1}`),
      place: index + 1,
    });
  return prepareEach(order.references, 1, newTask, async (task, reference, index) => {
    const urls = [await upload(api, reference, 'reference'), product] as const;
    return newImageRequest(task, cloneRequest(order, task.id, { urls, place: index + 1, count }), batchId);
  });
}
