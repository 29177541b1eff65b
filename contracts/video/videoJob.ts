/*
 * Decides whether a job's video can be handed over, and words the job's card to match.
 * `videoJobView` asks `isVideoJobDeliverable` first and goes by the status only when the answer is
 * no. A job that has succeeded can therefore still read as running, while its link isn't usable.
 */
import { safeUserMessage } from '../errors/safeUserMessage';
import { mentionsUpstreamRouting, videoPermissionMessage } from '../errors/videoFailure';
import { hasLogin, parseWebAddress } from '../values/addresses';
import { recordText } from '../values/fieldText';

/** A job of the SKU-priced video family, as the service sends it: any field may be missing. */
export interface TolmoVideoJob {
  job_id?: string;
  sku_id?: string;
  status?: string;
  success?: boolean;
  delivery_status?: string;
  /** The job failed, but its video was found afterwards. */
  recovered_result?: boolean;
  video_url?: string | null;
  error_code?: string | null;
  message?: string | null;
}

export const isWanPrimeSku = (skuId: unknown): boolean =>
  typeof skuId === 'string' && /^wan_3_0_prime_(?:480|720|1080)p$/.test(skuId);

export function isVideoJobDeliverable(job: TolmoVideoJob): job is TolmoVideoJob & { video_url: string } {
  // Only an explicit false or 'pending' counts against a succeeded job; missing fields don't. A
  // recovered job, by contrast, must say so with true.
  const succeeded = job.status === 'succeeded' && job.success !== false && job.delivery_status !== 'pending';
  const recovered = job.status === 'failed' && job.recovered_result === true;
  const url = parseWebAddress(job.video_url);
  return (succeeded || recovered) && url?.protocol === 'https:' && !hasLogin(url);
}

interface VideoJobView {
  status: string;
  progress: number;
  message: string;
}

const VIDEO_FAILED = '视频生成失败，请稍后重试';

function failureText(job: TolmoVideoJob): string {
  const said = recordText(job, ['message']);
  const isShown = said !== '' && !mentionsUpstreamRouting(said);
  // A permission message takes precedence over the service's own text, which is dropped when it is
  // blank or mentions upstream routing.
  return videoPermissionMessage(job) || (isShown ? safeUserMessage(said, VIDEO_FAILED) : VIDEO_FAILED);
}

/** How a job reads on its card. `jobId` is the id that the service gave when it accepted the submission. */
export function videoJobView({ jobId }: { jobId?: string }, job: TolmoVideoJob): VideoJobView {
  // This must come before the switch: a recovered job still has the status 'failed' and would
  // otherwise be shown as a failure.
  if (isVideoJobDeliverable(job)) return { status: '已完成', progress: 100, message: '视频已生成。' };
  const running = (progress: number, message: string) => ({ status: '生成中', progress, message });
  switch (job.status) {
    case 'failed':
      return { status: '生成失败', progress: 100, message: failureText(job) };
    case 'succeeded':
      return running(95, '视频已生成，下载链接准备中；将查询原任务，不会重复扣点。');
    case 'queued':
      return running(20, '已进入生成队列。');
    case 'created':
    case 'submitting':
    case 'submission_uncertain':
    case 'manual_review':
    case undefined:
      // Here `success: false` doesn't end the job. It stays at 10 percent and only the wording
      // changes, as the outcome is still open.
      if (job.success === false) return running(10, '视频服务暂时不可用，正在等待原任务回执。');
      return running(10, jobId ? '视频任务已受理，正在查询生成结果。' : '正在等待原任务回执。');
    default:
      // A status not named above, such as 'processing', also reads as running.
      return running(50, '正在生成，请稍候。');
  }
}
