import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { fileBaseName, safeFolderName } from '../../../contracts/values/safeFilePart';
import { twoDigits } from '../../../contracts/values/twoDigits';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { initialOutputDir, outputFolderRefusal, rememberOutputDir } from '../../api/outputFolders';
import { isoNow } from '../../base/isoNow';
import { makeClientRequestId } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import { submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import type { LegacyPageTexts } from '../../tasks/legacy/legacyPageTexts';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { pageTasks, writeTogether } from '../../tasks/records/generationTaskStore';
import { publicTaskCode } from '../../tasks/records/taskDisplay';
import { repeatsUnanswered } from '../../tasks/records/unansweredRequests';
import { saveOutcomeMessage } from '../../tasks/saving/saveResults';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import type { BatchForm } from './BatchForm';
import { batchMaterialLabel, batchOutputCount, batchTaskLabel } from './BatchKind';
import { batchLineBody } from './batchLineBody';
import { batchVideoModelLabel } from './batchVideo';
import { createLineUploads } from './createLineUploads';
import { BATCH_UNDER_WAY, lineKey } from './lineKey';
import { type BatchLine, planBatchLines } from './planBatchLines';

export interface BatchRun {
  groupId: string;
  lines: readonly BatchLine[];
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

/** Sends one legacy request for each line. Throws a `UserRefusal` before anything is stored or sent. */
export function startBatchRun(
  api: ApiClient,
  session: AccountSession,
  form: BatchForm,
  templates: readonly SavedTemplate[],
): BatchRun {
  const { businessMode, kind, draft } = form;
  const lines = planBatchLines(form, templates);
  const outputDir = draft.outputDir.trim() || initialOutputDir('batch', businessMode);
  if (!session.access_token) throw new UserRefusal('请先登录账号后再提交任务');
  if (form.files.length === 0) throw new UserRefusal(`请先上传${batchMaterialLabel[kind]}`);
  if (lines.length === 0) throw new UserRefusal('请先填写至少一个视频脚本文案');
  if (outputFolderRefusal(outputDir)) throw new UserRefusal(outputFolderRefusal(outputDir));
  const keys = lines.map((line) => lineKey(form, line));
  if (repeatsUnanswered(keys, pageTasks('batch', businessMode))) throw new UserRefusal(BATCH_UNDER_WAY);
  assertRoomFor(form, templates, lines);
  rememberOutputDir('batch', businessMode, outputDir);

  const groupId = makeClientRequestId(`batch-${kind}`, session);
  const main = kind === 'video' ? 'reference' : 'product';
  const upload = createLineUploads(api, { main, model: 'model', scene: 'scene' });
  const submit = (line: BatchLine, index: number) => {
    const id = `${groupId}-${index}`;
    return submitLegacyPageRequest({
      api,
      task: {
        ...lineRecord(form, line),
        id,
        outputDir,
        operator: session.actor_user_name || '当前账号',
        details: { pictureKey: keys[index] ?? '' },
      },
      files: lineFiles(form, line, index),
      kind: kind === 'video' ? 'video' : 'image',
      submitMethod: kind === 'detail' && draft.imageModel === 'image_gpt' ? 'detail' : 'generation',
      words,
      async prepare(say) {
        say({ status: '上传素材', progress: 20 });
        const urls = await upload(line);
        say({ status: '创建任务', progress: 55 });
        return batchLineBody(form, templates, line, id, urls);
      },
    }).answered;
  };
  return { groupId, lines, outputDir, submitted: Promise.all(writeTogether(() => lines.map(submit))) };
}

/** A run that fills the storage halfway would be paid in part, and could not record its results. */
function assertRoomFor(
  form: BatchForm,
  templates: readonly SavedTemplate[],
  lines: readonly BatchLine[],
): void {
  const noUrls = { main: '', model: [], scene: [] };
  const size = lines
    .map((line) => JSON.stringify(batchLineBody(form, templates, line, '', noUrls)).length)
    .reduce((sum, length) => sum + length + RECORD_CHARACTERS, 0);
  const hasRoom = writeIfRoom(PROBE_KEY, ' '.repeat(size));
  surroundings.storage.removeItem(PROBE_KEY);
  if (hasRoom) return;
  throw new UserRefusal(`本地存储空间不足，无法记录这 ${lines.length} 条线路，尚未提交；请减少数量后重试`);
}

function lineRecord({ businessMode, kind, draft }: BatchForm, line: BatchLine): Omit<GenerationTask, 'id'> {
  const { template, file, name } = line;
  const now = isoNow();
  const rule = template ? `模板：${template.name}` : '内置规则';
  return {
    businessMode,
    page: 'batch',
    workspace: batchTaskLabel(kind, businessMode),
    title: template ? `${template.name} / ${fileBaseName(file.name)}` : name,
    outputCount: batchOutputCount[kind],
    status: '等待创建',
    progress: 5,
    message: kind === 'video' ? `视频模型：${batchVideoModelLabel(draft.videoModel)}` : rule,
    ...(kind === 'detail' && { selectedClientModel: draft.imageModel }),
    createdAt: now,
    updatedAt: now,
  };
}

function lineFiles({ businessMode, kind }: BatchForm, { template, file, name }: BatchLine, index: number) {
  const label = batchTaskLabel(kind, businessMode);
  const subDirs =
    kind === 'video'
      ? ['视频脚本', name]
      : [safeFolderName(template?.name, label), safeFolderName(fileBaseName(file.name), name)];
  return { baseName: `${businessMode}_${kind}_${twoDigits(index + 1)}`, subDirs };
}
