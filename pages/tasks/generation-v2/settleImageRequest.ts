import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { GenerationV2TerminalReceipt } from '../../../contracts/generation-v2/taskReceipts';
import { numberField } from '../../../contracts/legacy/requestFields';
import { asPlainObject } from '../../../contracts/values/records';
import type { GenerationTask } from '../records/GenerationTask';
import { storedTask } from '../records/generationTaskStore';
import { isStoredImageList } from '../records/isStoredImageList';
import { isAt, type TaskStatus } from '../records/requestStage';
import { claimTaskSave } from '../records/taskClaims';
import { detailsAfterTry, meansSourceLost } from '../saving/detailsAfterTry';
import { partialResultText } from '../saving/partialResultText';
import {
  type PreparedImages,
  type ShownSaveOutcome,
  savedPathDetails,
  saveOutcomeMessage,
} from '../saving/saveResults';
import { saveOnce } from '../saving/saveTaskResults';
import { settledEnd } from './applyTaskReceipt';
import type { ImageRequestList } from './ImageRequestList';
import { type PendingImageRequest, SAVE_FAILED } from './PendingImageRequest';

/** Turns the service's pictures into those that the user asked for, such as the tiles of a collage. */
export type PrepareResult = (
  task: PendingImageRequest,
  end: GenerationV2TerminalReceipt,
) => Promise<PreparedImages>;

export interface ResultOptions {
  prepareResult?: PrepareResult;
  show(task: PendingImageRequest, images: string[]): void;
  /** A manual save: runs now and saves all pictures. */
  byUser?: boolean;
}

/**
 * Completes a request whose end is known: saves its pictures once, writes them to the account's task list, and
 * only then removes the journal entry. A failed step is retried later from where it stopped. True when nothing is
 * left to do.
 */
export async function settleImageRequest(
  list: ImageRequestList,
  id: string,
  options: ResultOptions,
): Promise<boolean> {
  const entry = list.find(id);
  const end = entry && settledEnd(entry);
  if (!entry || !end) return !entry;
  const hasEnded = end.status === 'failed' || (isAt(entry, 'saved') && !options.byUser);
  const ended = hasEnded ? entry : await saveAlone(list, entry, end, options);
  if (ended) close(list, ended);
  return Boolean(ended);
}

/** Excludes a concurrent manual save from the card, or the later one would overwrite the other's status. */
async function saveAlone(
  list: ImageRequestList,
  entry: PendingImageRequest,
  end: GenerationV2TerminalReceipt,
  options: ResultOptions,
): Promise<PendingImageRequest | null> {
  const release = claimTaskSave(list.scope.accountScope, entry);
  return release && saveResults(list, entry, end, options).finally(release);
}

const finalWord = ({ status, partial_success: isPartial }: GenerationV2TerminalReceipt): TaskStatus => {
  if (status === 'failed') return '生成失败';
  return isPartial ? '部分完成' : '已完成';
};

/** The request with all its pictures saved; null when some are still missing. */
async function saveResults(
  list: ImageRequestList,
  entry: PendingImageRequest,
  end: GenerationV2TerminalReceipt,
  options: ResultOptions,
): Promise<PendingImageRequest | null> {
  const { id, outputDir } = entry;
  const isFirstTry = !isAt(entry, 'unsaved');
  try {
    const results = resultImagesByIndex(end);
    const prepared = await preparedImages(entry, end, results.images, options);
    const notice = prepared.processingNotice;
    const saving = list.update(id, {
      generationOriginalResultImages: results.images,
      generationOutputs: results.outputs,
      generationResultIndexes: results.indexes,
      generationPreparedResultImages: isStoredImageList(prepared) ? prepared : undefined,
      resultImages: isFirstTry ? results.images : entry.resultImages,
      details: { ...entry.details, ...(notice && { 裁切提示: notice }) },
    });
    if (isFirstTry) options.show(saving, prepared);

    const outcome = await saveOnce(saving, prepared, {
      byUser: options.byUser,
      baseName: saving.resultFiles?.baseName ?? id,
    });
    const shown = [outcome.previewImages, results.images].find(isStoredImageList) ?? [];
    const saved = list.update(id, {
      // For the next try, such as the tiles of a collage. Without them it asks the service for new addresses.
      generationPreparedResultImages:
        outcome.complete || outcome.isSourceLost !== false
          ? undefined
          : saving.generationPreparedResultImages,
      resultImages: shown,
      status: outcome.complete ? finalWord(end) : SAVE_FAILED,
      progress: 100,
      message: savedMessage(saving, end, outcome),
      details: {
        ...detailsAfterTry(saving, outcome.isSourceLost),
        ...savedPathDetails(outputDir, outcome),
      },
    });
    options.show(saved, shown);
    return outcome.complete ? saved : null;
  } catch (error) {
    const { text, reason } = failureMessage(error);
    const message = `${text}；原结果已保留，系统会重试保存`;
    const details = detailsAfterTry(entry, meansSourceLost(reason));
    const failed = list.update(id, { status: SAVE_FAILED, message, reason, details });
    options.show(failed, failed.resultImages ?? []);
    return null;
  }
}

function savedMessage(
  task: GenerationTask,
  end: GenerationV2TerminalReceipt,
  outcome: ShownSaveOutcome,
): string {
  const partial = task.page === 'multi_image' && partialResultText(task, outcome.savedCount);
  if (partial && outcome.complete) return `${partial}，已自动保存`;
  return (
    (end.partial_success ? '服务端部分图片失败，已保留原始索引；' : '') +
    saveOutcomeMessage(outcome, '张图片')
  );
}

/** The generated pictures, in request order. */
function resultImagesByIndex({ data }: GenerationV2TerminalReceipt) {
  const { outputs, result_urls: images } = data;
  const completed = outputs?.filter(({ status }) => status === 'completed');
  return { images, outputs, indexes: completed?.map(({ index }) => index) ?? [0] };
}

async function preparedImages(
  entry: PendingImageRequest,
  end: GenerationV2TerminalReceipt,
  images: string[],
  { prepareResult }: ResultOptions,
): Promise<PreparedImages> {
  const count = displayCount(entry) || images.length;
  const earlier: PreparedImages | undefined = entry.generationPreparedResultImages;
  if (earlier?.length === count) {
    return Object.assign([...earlier], { processingNotice: entry.details?.裁切提示 });
  }
  const prepared = prepareResult ? await prepareResult(entry, end) : images;
  if (prepared.length === 0 || prepared.some((image) => !image.trim())) {
    throw new UserRefusal('图片处理未返回可保存结果，请重试保存原结果');
  }
  if (prepared.length !== count) {
    throw new UserRefusal('图片处理结果数量与原任务不一致，请重试处理原结果');
  }
  return prepared;
}

/** How many tiles a collage holds; 0 for anything else. */
export const displayCount = ({ regenerateRequest }: GenerationTask): number =>
  numberField(asPlainObject(regenerateRequest?.payload.params), 'display_output_count');

/** Removes the journal entry, but only once the task list holds the request's end. */
function close(list: ImageRequestList, entry: PendingImageRequest): void {
  const closed = list.update(entry.id, entry);
  const told = storedTask(entry.id);
  const facts = (task?: GenerationTask) =>
    JSON.stringify([
      task?.storageAccountScope,
      task?.taskId,
      task?.generationRoute,
      task?.generationQueryPath,
      task?.selectedClientModel,
      task?.status,
      task?.chargedPoints,
      task?.resultImages ?? [],
      task?.generationResultIndexes,
    ]);
  if (facts(told) !== facts(closed)) {
    throw new UserRefusal('任务结果尚未完整写入历史，原结果已保留并将重试保存');
  }
  list.remove([entry.id], 'terminal-recorded');
}
