import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { recordText } from '../../../contracts/values/fieldText';
import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import { isVideoJobDeliverable, isWanPrimeSku, videoJobView } from '../../../contracts/video/videoJob';
import { patchGenerationTask, storedTask } from '../../tasks/records/generationTaskStore';
import { saveResultsForPreview } from '../../tasks/saving/saveResults';
import type { Message } from '../../ui/Tone';
import { historyRecordOutputDir, historyRecordTaskId, isOwnRecord } from './historyRecord';
import { assertCurrent, type KnownRequest, type ResaveContext, withSaveClaim } from './ResaveContext';

const jobIdOf = ({ task, record = {} }: KnownRequest): string => task?.taskId || historyRecordTaskId(record);

/** Videos of the SKU-priced family are jobs with a route of their own. */
export const isVideoJobEntry = (entry: KnownRequest): boolean =>
  jobIdOf(entry).startsWith('pvideo_') ||
  entry.record?.request_path === '/client/video/tolmo/submit' ||
  recordText(entry.record, ['model_id']).startsWith('wan_3_0_prime_');

function assertOwnJob(
  { session, isCurrent }: ResaveContext,
  { task, record = {} }: KnownRequest,
  jobId: string,
): void {
  if (!isCurrent() || !session.access_token || !isOwnRecord(record, session)) {
    throw new UserRefusal('请切换到生成这条视频的账号后重新保存');
  }
  if (!/^pvideo_[a-f0-9]{32}$/.test(jobId)) throw new UserRefusal('这条视频记录缺少有效的原任务号');
  const known: unknown[] = [`/client/video/tolmo/${jobId}`, `/client/generation/tasks/${jobId}`];
  const paths = [task?.generationQueryPath, record.generationQueryPath, record.query_path];
  if (
    task?.generationRoute ||
    record.generationRoute ||
    paths.some((path) => path && !known.includes(path))
  ) {
    throw new UserRefusal('历史记录中的查询地址与原视频任务不一致');
  }
}

export async function resaveVideoEntry(context: ResaveContext, entry: KnownRequest): Promise<Message> {
  const { task, record = {} } = entry;
  const jobId = jobIdOf(entry);
  assertOwnJob(context, entry, jobId);
  return withSaveClaim({ id: task?.id ?? jobId, taskId: jobId }, async () => {
    const job = await context.api.getTolmoVideoJob(jobId);
    const sku = recordText(record, ['model_id']) || [task?.selectedClientModel].find(isWanPrimeSku);
    if (job.job_id !== jobId || (sku && job.sku_id !== sku)) {
      throw new UserRefusal('视频回执与原任务不一致，请刷新记录后重试');
    }
    if (!isVideoJobDeliverable(job)) throw new UserRefusal(videoJobView({ jobId }, job).message);
    const outputDir =
      context.outputDir ||
      task?.outputDir ||
      (await historyRecordOutputDir(record, 'video', context.businessMode));
    assertCurrent(context);
    const outcome = await saveResultsForPreview({
      images: [job.video_url],
      outputDir,
      baseName: 'Orvanta-视频',
    });
    assertCurrent(context);
    const [path] = outcome.savedPaths;
    if (!outcome.complete || !path) {
      throw new UserRefusal(outcome.failureMessage || '视频保存失败，请检查输出目录后重新保存');
    }
    const text = job.recovered_result ? '已找回并保存原视频' : '已重新保存视频';
    const stored = task && storedTask(task.id);
    if (stored?.taskId === jobId) {
      patchGenerationTask(stored.id, {
        ...(job.status === 'succeeded' && { status: '已完成', progress: 100 }),
        outputDir,
        resultImages: [outcome.previewImages.find(isLocalPreviewAsset) ?? path],
        message: text,
        details: { ...stored.details, 已保存路径: path },
      });
    }
    return { text, tone: 'success' };
  });
}
