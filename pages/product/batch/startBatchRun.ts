import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { initialOutputDir, outputFolderRefusal, rememberOutputDir } from '../../api/outputFolders';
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
import { batchMaterialLabel } from './BatchKind';
import { batchLineRequest } from './batchLineRequest';
import { type AskedLine, batchLineTask } from './batchLineTask';
import { createLineUploads } from './createLineUploads';

interface BatchRun {
  outputDir: string;
  /** Resolves when every line was answered or refused. Polling and saving continue after that. */
  submitted: Promise<LegacyPageOutcome[]>;
}

/** What a record needs beside its request: addresses, the step log and the saved paths. */
const RECORD_CHARACTERS = 4_000;
const PROBE_KEY = 'batch.storage-probe';

const words: Partial<LegacyPageTexts> = {
  accepted: (taskId) => ({ status: '生成中', progress: 75, message: publicTaskCode(taskId) }),
  noResultYet: '服务端已完成，但暂未读取到结果；请恢复原批量任务查询',
  saved: (outcome) => ({ message: saveOutcomeMessage(outcome) }),
};

/** Sends one legacy request for each asked line. Throws a `UserRefusal` before anything is stored or sent. */
export function startBatchRun(
  api: ApiClient,
  session: AccountSession,
  filled: BatchForm,
  templates: readonly SavedTemplate[],
  asked: readonly AskedLine[],
): BatchRun {
  const { businessMode, kind } = filled;
  const outputDir = filled.draft.outputDir.trim() || initialOutputDir('batch', businessMode);
  const form = { ...filled, draft: { ...filled.draft, outputDir } };
  if (!session.access_token) throw new UserRefusal('请先登录账号后再提交任务');
  if (form.files.length === 0) throw new UserRefusal(`请先上传${batchMaterialLabel[kind]}`);
  if (asked.length === 0) throw new UserRefusal('请先填写至少一个视频脚本文案');
  if (outputFolderRefusal(outputDir)) throw new UserRefusal(outputFolderRefusal(outputDir));
  assertRoomFor(form, templates, asked);
  rememberOutputDir('batch', businessMode, outputDir);

  const groupId = makeClientRequestId(`batch-${kind}`, session);
  const main = kind === 'video' ? 'reference' : 'product';
  const upload = createLineUploads(api, { main, model: 'model', scene: 'scene' });
  const submit = (each: AskedLine) => {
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
  return { outputDir, submitted: Promise.all(writeTogether(() => asked.map(submit))) };
}

const noUrls = { main: '', model: [] as string[], scene: [] as string[] };

/** A run that fills the storage halfway would be paid in part, and could not record its results. */
function assertRoomFor(
  form: BatchForm,
  templates: readonly SavedTemplate[],
  asked: readonly AskedLine[],
): void {
  const size = asked
    .map(({ line }) => JSON.stringify(batchLineRequest(form, templates, line, '', noUrls)).length)
    .reduce((sum, length) => sum + length + RECORD_CHARACTERS, 0);
  const hasRoom = writeIfRoom(PROBE_KEY, ' '.repeat(size));
  surroundings.storage.removeItem(PROBE_KEY);
  if (hasRoom) return;
  throw new UserRefusal(`本地存储空间不足，无法记录这 ${asked.length} 条线路，尚未提交；请减少数量后重试`);
}
