/*
 * Serves the capabilities of the video models and takes submissions for motion, upscaling and
 * replacement. A submission is checked first, then its source video is read and probed, and
 * acceptVideo turns the result into a task. The reading has to come before acceptVideo, so a
 * repeated submission also reads its source again before it gets the earlier task. Motion orders a
 * newly made video, while the other two pass the source through an FFmpeg filter.
 */
import { randomUUID } from 'node:crypto';
import type { Route, SignedInCall } from '../http/Call';
import { fields, text } from '../http/read';
import { Refusal } from '../http/refusals';
import { legacyTaskReply, refusedSubmit } from '../routes/generation';
import { queryTask } from '../routes/queryTask';
import type { Task } from '../state/Task';
import { acceptVideo } from './acceptVideo';
import { filteredVideo, readSourceVideo } from './sourceVideo';
import {
  MOTION_PREFIX,
  motionCapability,
  omniCapability,
  replaceCapability,
  upscaleCapability,
} from './videoCapabilities';
import { processingOrder, videoOrder } from './videoOrder';

/**
 * The task's fields are spread last, so they would win over `success` and `allowed` if the names
 * met.
 */
const submitRoute = (path: string, accept: (call: SignedInCall) => Promise<Task>): Route => ({
  method: 'POST',
  path,
  form: 'wrappable',
  kind: 'submit',
  handle: async (call) => ({ success: true, allowed: true, ...legacyTaskReply(await accept(call)) }),
  refused: refusedSubmit,
});

/** The video models whose tasks have the legacy form. OMNI itself is submitted on the legacy route. */
export const modelRoutes: Route[] = [
  {
    method: 'GET',
    path: '/client/video/capabilities',
    form: 'bare',
    handle: () => ({
      capabilities: [omniCapability, motionCapability, upscaleCapability, replaceCapability],
    }),
  },
  {
    method: 'GET',
    path: `${MOTION_PREFIX}/options`,
    form: 'bare',
    handle({ query }) {
      // The client has to name the exact contract version that it was built for; leaving it out is
      // refused too.
      if (query.contract !== motionCapability.contract_version)
        throw new Refusal('badRequest', 'unknown contract');
      return { code: 200, data: motionCapability };
    },
  },
  submitRoute(`${MOTION_PREFIX}/submit`, acceptMotion),
  {
    method: 'GET',
    path: `${MOTION_PREFIX}/tasks/:taskId`,
    form: 'wrappable',
    kind: 'task',
    handle: (call) => legacyTaskReply(queryTask(call)),
  },
  submitRoute('/client/video/upscale/submit', (call) =>
    acceptProcessing(call, upscaleCapability, 'scale=iw*2:ih*2'),
  ),
  // The changed colours stand for the changed person.
  submitRoute('/client/video/replace/submit', (call) =>
    acceptProcessing(call, replaceCapability, 'hue=h=120'),
  ),
];

function keepsMotionContract(body: Record<string, unknown>): boolean {
  const schema = motionCapability.field_schema;
  const params = fields(body.params);
  const times = [body.reference_images].flat().map((image) => Number(fields(image).start_time_seconds));
  // A parameter that is left out becomes NaN, which fails both comparisons. Both limits are
  // themselves allowed.
  const isInRange = (name: 'frame_rate' | 'jitter_strength' | 'pose_strength') =>
    Number(params[name]) >= schema[name].minimum && Number(params[name]) <= schema[name].maximum;
  // Images have to start at exactly 0, then rise strictly and stay below the duration. With a
  // duration of 5, the times 0, 2, 4 pass, while 0, 2, 2 and 0, 5 fail. An empty list fails as
  // well, as it has no first time.
  return (
    body.model === motionCapability.model_id &&
    schema.resolution.enum.includes(text(body.resolution)) &&
    schema.quality_mode.enum.includes(text(params.quality_mode)) &&
    (['frame_rate', 'jitter_strength', 'pose_strength'] as const).every(isInRange) &&
    times[0] === 0 &&
    times.length <= motionCapability.max_reference_images &&
    times.every((time, index) => time > (times[index - 1] ?? -1) && time < Number(body.duration))
  );
}

async function acceptMotion(call: SignedInCall): Promise<Task> {
  const { state, body } = call;
  if (!keepsMotionContract(body)) throw new Refusal('badRequest', 'breaks the motion contract');
  const source = await readSourceVideo(call, text(body.video_url));
  const seconds = Number(body.duration);
  // The stated duration may be off by up to a second: 5 passes for a source of 5.8 seconds, 7 does
  // not. The order then uses the stated duration, not the measured one.
  if (Math.abs(seconds - source.seconds) > 1)
    throw new Refusal('badRequest', `the video lasts ${source.seconds} s`);
  // A square source counts as upright.
  const ratio = source.width > source.height ? '16:9' : '9:16';
  return acceptVideo(call, () => ({
    id: `motion_${randomUUID()}`,
    queryPrefix: `${MOTION_PREFIX}/tasks`,
    ...videoOrder(state, motionCapability.model_id, { prompt: '模特服装', ratio, seconds }),
  }));
}

async function acceptProcessing(
  call: SignedInCall,
  { model, required_fields }: typeof upscaleCapability,
  filter: string,
): Promise<Task> {
  // The refusal names the first missing field in the order of the capability's list.
  const missing = required_fields.find((name) => !text(call.body[name]));
  if (missing) throw new Refusal('badRequest', `no ${missing}`);
  const source = await readSourceVideo(call, text(call.body.video_url));
  // Charges whole seconds and at least one: 0.3 counts as 1, 7.4 as 7 and 7.5 as 8.
  const price = call.state.prices.perSecond(model) * Math.round(Math.max(1, source.seconds));
  return acceptVideo(call, () => ({
    id: `video_${randomUUID()}`,
    ...processingOrder(model, [filteredVideo(source, filter)], price),
  }));
}
