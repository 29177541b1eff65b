import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { currentAccountScope } from '../../base/accountScope';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { settleWithConcurrency } from '../../base/runWithConcurrency';
import type { GenerationTask, RegenerateRequest } from '../records/GenerationTask';
import { upsertGenerationTask } from '../records/generationTaskStore';
import { asRecorded } from '../records/recordMessage';
import type { PendingImageRequest } from './PendingImageRequest';

/** A page's record as a request that is about to be priced. Requests of one press share the batch id. */
export const newImageRequest = (
  task: GenerationTask,
  regenerateRequest: RegenerateRequest,
  generationBatchId = task.id,
): PendingImageRequest => ({
  ...task,
  storageAccountScope: currentAccountScope().accountScope,
  status: '准备生成',
  progress: 0,
  message: undefined,
  outputDir: task.outputDir ?? '',
  resultIndex: 0,
  generationRoute: 'v2',
  generationBatchId,
  generationSubmissionState: 'unconfirmed',
  regenerateRequest,
});

/**
 * Makes one request a source. A source whose files can't be uploaded gets a card that says so, and doesn't stop the
 * others. Throws when that is true of all of them, or when the order is no longer wanted, which is no failure.
 */
export async function prepareEach<Source>(
  sources: readonly Source[],
  concurrency: number,
  newTask: (source: Source, index: number) => GenerationTask,
  prepare: (task: GenerationTask, source: Source, index: number) => Promise<PendingImageRequest>,
  isWanted: () => boolean = makeScopeGuard(),
): Promise<PendingImageRequest[]> {
  const requests: PendingImageRequest[] = [];
  const answers = await settleWithConcurrency(sources, concurrency, async (source, index) => {
    const task = newTask(source, index);
    try {
      requests[index] = await prepare(task, source, index);
    } catch (error) {
      const ending = { status: '提交失败', progress: 100, chargedPoints: '0' } as const;
      if (isWanted()) upsertGenerationTask({ ...task, ...ending, ...asRecorded(failureMessage(error)) });
      throw error;
    }
  });
  if (!isWanted()) throw new UserRefusal('原操作已停止');
  const made = requests.filter(Boolean);
  const failed = answers.find((answer) => answer.status === 'rejected');
  if (failed && made.length === 0) throw failed.reason;
  return made;
}
