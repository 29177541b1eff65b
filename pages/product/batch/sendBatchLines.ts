import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { makeClientRequestId } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import { submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import type { LegacyPageTexts } from '../../tasks/legacy/legacyPageTexts';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import { writeTogether } from '../../tasks/records/generationTaskStore';
import { publicTaskCode } from '../../tasks/records/taskDisplay';
import { saveOutcomeMessage } from '../../tasks/saving/saveResults';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import type { BatchForm } from './BatchForm';
import { batchLineRequest, type KeyedLine } from './batchLineRequest';
import { batchLineTask } from './batchLineTask';
import { createLineUploads } from './createLineUploads';

/** What a record needs beside its request: addresses, the step log and the saved paths. */
const RECORD_CHARACTERS = 4_000;
const PROBE_KEY = 'batch.storage-probe';

const words: Partial<LegacyPageTexts> = {
  accepted: (taskId) => ({ status: '生成中', progress: 75, message: publicTaskCode(taskId) }),
  noResultYet: '服务端已完成，但暂未读取到结果；请恢复原批量任务查询',
  saved: (outcome) => ({ message: saveOutcomeMessage(outcome) }),
};

/**
 * Sends one legacy request for each asked line. Resolves when every line was answered or refused; polling and saving
 * continue after that.
 */
export async function sendBatchLines(
  api: ApiClient,
  session: AccountSession,
  form: BatchForm,
  templates: readonly SavedTemplate[],
  asked: readonly KeyedLine[],
): Promise<LegacyPageOutcome[]> {
  const { kind } = form;
  assertRoomFor(form, templates, asked);

  const groupId = makeClientRequestId(`batch-${kind}`, session);
  const main = kind === 'video' ? 'reference' : 'product';
  const upload = createLineUploads(api, { main, model: 'model', scene: 'scene' });
  const submit = (each: KeyedLine) => {
    const task = batchLineTask(form, each, groupId, session.actor_user_name || '当前账号');
    const requestOf = (urls = noUrls) => batchLineRequest(form, templates, each.line, task.id, urls);
    return submitLegacyPageRequest({
      api,
      task,
      kind: kind === 'video' ? 'video' : 'image',
      submitMethod: requestOf().submitMethod,
      words,
      async prepare(say) {
        say({ status: '上传素材', progress: 20 });
        const urls = await upload(each.line);
        say({ status: '创建任务', progress: 55 });
        return requestOf(urls).payload;
      },
    }).answered;
  };
  return Promise.all(writeTogether(() => asked.map(submit)));
}

const noUrls = { main: '', model: [] as string[], scene: [] as string[] };

/** A run that fills the storage halfway would be paid in part, and could not record its results. */
function assertRoomFor(
  form: BatchForm,
  templates: readonly SavedTemplate[],
  asked: readonly KeyedLine[],
): void {
  const size = asked
    .map(({ line }) => JSON.stringify(batchLineRequest(form, templates, line, '', noUrls)).length)
    .reduce((sum, length) => sum + length + RECORD_CHARACTERS, 0);
  const hasRoom = writeIfRoom(PROBE_KEY, ' '.repeat(size));
  surroundings.storage.removeItem(PROBE_KEY);
  if (hasRoom) return;
  throw new UserRefusal(`本地存储空间不足，无法记录这 ${asked.length} 条线路，尚未提交；请减少数量后重试`);
}
