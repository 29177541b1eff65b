/*
 * Lists the SKUs with their prices, quotes a video, and submits and reports its job. Quote and
 * submit both go through assess, so they check and price a body in the same way. A submission
 * becomes a task in acceptVideo, and jobReply gives the submit and query routes one form of
 * answer.
 */
import { randomBytes } from 'node:crypto';
import type { Route, SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { queryTask } from '../routes/queryTask';
import { toPoints } from '../state/points';
import { resultUrls, type Task } from '../state/Task';
import { acceptVideo } from './acceptVideo';
import { jobFacts } from './jobFacts';
import { uploadAliases } from './uploadAliases';
import { videoOrder } from './videoOrder';

const prefix = '/client/video/tolmo';
/**
 * These ids also serve as the model ids under which prices are looked up and videos ordered.
 */
const skus = ['wan_3_0_prime_480p', 'wan_3_0_prime_720p', 'wan_3_0_prime_1080p'];
/**
 * The first one applies when the body names no duration.
 */
const durations = [5, 10];

/** The SKU-priced video models. */
export const tolmoRoutes: Route[] = [
  ...uploadAliases(prefix),
  {
    method: 'GET',
    path: `${prefix}/skus`,
    form: 'bare',
    handle: ({ state }) => ({
      skus: skus.map((id) => ({
        sku_id: id,
        available: true,
        durations,
        points_per_second: toPoints(state.prices.perSecond(id)),
      })),
    }),
  },
  {
    method: 'POST',
    path: `${prefix}/quote`,
    form: 'bare',
    kind: 'quote',
    handle: (call) => ({
      success: true,
      sku_id: call.body.sku_id,
      estimated_points: toPoints(assess(call).price),
    }),
  },
  {
    method: 'POST',
    path: `${prefix}/submit`,
    form: 'bare',
    kind: 'submit',
    // assess runs inside the callback, so a repeated submission gets its earlier task without
    // being checked or priced again.
    handle: (call) =>
      jobReply(
        acceptVideo(call, () => ({
          id: `pvideo_${randomBytes(16).toString('hex')}`,
          queryPrefix: prefix,
          ...assess(call),
        })),
      ),
  },
  {
    method: 'GET',
    path: `${prefix}/:taskId`,
    form: 'bare',
    kind: 'task',
    handle: (call) => jobReply(queryTask(call)),
  },
];

/**
 * A duration sent as the string "10" passes, since it is converted before the lookup; 7 is
 * refused.
 */
function assess({ state, body }: SignedInCall) {
  const [sku, seconds] = [text(body.sku_id), Number(body.duration ?? durations[0])];
  if (!skus.includes(sku) || !durations.includes(seconds))
    throw new Refusal('badRequest', 'no such SKU or duration');
  return videoOrder(state, sku, {
    prompt: text(body.prompt),
    ratio: text(body.aspect_ratio, body.ratio),
    seconds,
  });
}

/**
 * `success` means not failed, so it is already true for a job that is still queued. Whether there
 * is a video to fetch shows in `delivery_status`, which follows from the first result URL alone.
 */
function jobReply(task: Task) {
  const facts = jobFacts(task);
  const [url = null] = resultUrls(task);
  return {
    ...facts,
    sku_id: task.modelId,
    success: facts.status !== 'failed',
    delivery_status: url ? 'ready' : 'pending',
    recovered_result: false,
    video_url: url,
  };
}
