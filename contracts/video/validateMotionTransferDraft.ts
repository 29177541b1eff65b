/*
 * Checks a motion-transfer form against a capability and gathers the findings in one
 * `DraftProblems`, which the helpers receive and add to. The video is checked first because its
 * duration is the upper limit for the images' start times. The images hand their times back, so
 * that the order can be judged across the whole list. The parameters come last, as they can be
 * compared only with a capability whose contract is valid.
 */
import { safeHttpsUrl } from '../values/addresses';
import { isSafeAssetId } from '../values/ids';
import { asPlainObject, type PlainRecord, record } from '../values/records';
import { isFiniteNumber } from './capabilityFields';
import { DraftProblems, type DraftValidation } from './DraftProblems';
import {
  MOTION_NUMBERS,
  type MotionTransferCapability,
  motionTransferCapability,
  motionTransferObstacles,
} from './motionTransfer';
import { inNumericRange, MAX_MOTION_REFERENCE_IMAGES } from './motionTransferSchema';

/**
 * `checkParameters` looks a label up by field name, so each name in `MOTION_NUMBERS` needs an
 * entry here.
 */
const NUMBER_LABELS = { frame_rate: '帧率', jitter_strength: '抖动强度', pose_strength: '姿势强度' };

/**
 * The end is excluded: with a duration of 10, a time of 9.9 passes and 10 doesn't.
 */
export const isStartTime = (value: unknown, duration: number): value is number =>
  isFiniteNumber(value) && value >= 0 && value < duration;

/** Pairs with a missing time are passed over. */
export const risesStrictly = (times: readonly (number | null)[]): boolean =>
  times.every((time, index) => time === null || time > (times[index - 1] ?? -1));

/** Every problem of a motion-transfer form at once. Never throws. */
export function validateMotionTransferDraft(capability: unknown, value: unknown): DraftValidation {
  const problems = new DraftProblems();
  const draft = asPlainObject(value);
  const parsed = motionTransferCapability(capability);
  if (!parsed) problems.add('capability_missing', '服务端未提供动作迁移能力');
  else
    for (const obstacle of motionTransferObstacles(asPlainObject(capability), parsed.contractValid))
      problems.add(...obstacle);

  const duration = checkVideo(problems, record(draft.video));
  const images: unknown[] = Array.isArray(draft.reference_images) ? draft.reference_images : [];
  // Without a parsed capability the general maximum applies, so the count is checked in either
  // case. A value that isn't a list counts as empty and is reported here too.
  const most = parsed?.maxReferenceImages ?? MAX_MOTION_REFERENCE_IMAGES;
  if (images.length < 1 || images.length > most) {
    problems.add('reference_image_count_invalid', `参考图数量必须为 1 到 ${most} 张`);
  }
  // An invalid time stays in the list as null, which keeps the others at their places. [0, null,
  // 3] is therefore not reported a second time as out of order, while [0, 2, 2] is.
  const times = images.map((image, index) => checkImage(problems, record(image), index === 0, duration));
  if (parsed?.strictStartTimesIncreasing && !risesStrictly(times)) {
    problems.add('reference_image_start_time_not_increasing', '参考图开始时间必须严格递增');
  }
  if (parsed?.contractValid) checkParameters(problems, draft, parsed);
  return problems.validation;
}

/** Gives the video's duration; without a known one, no start time is too late. */
function checkVideo(problems: DraftProblems, video: PlainRecord | null): number {
  if (!video) problems.add('video_required', '请上传一个动作参考视频');
  else if (video.status === 'uploading') problems.add('video_uploading', '动作参考视频仍在上传');
  else if (video.status === 'failed') problems.add('video_failed', '动作参考视频上传失败');
  else if (video.status !== 'ready') problems.add('video_not_ready', '动作参考视频尚未准备完成');
  else {
    // A bad address doesn't end the check: the duration is still returned, and the images' times
    // are measured against it.
    if (!safeHttpsUrl(video.url)) problems.add('video_url_invalid', '动作参考视频必须使用安全的 HTTPS 地址');
    if (isFiniteNumber(video.duration) && video.duration > 0) return video.duration;
    problems.add('video_duration_invalid', '无法读取有效的动作视频时长');
  }
  return Infinity;
}

/**
 * One of the two is enough, but whichever is given must pass: a good id doesn't make up for a bad
 * address.
 */
function hasSafeReference({ asset_id: id, url }: PlainRecord): boolean {
  if (id === undefined && url === undefined) return false;
  return (id === undefined || isSafeAssetId(id)) && (url === undefined || safeHttpsUrl(url) !== null);
}

/** Gives the image's start time, when it has a valid one. */
function checkImage(
  problems: DraftProblems,
  image: PlainRecord | null,
  isFirst: boolean,
  duration: number,
): number | null {
  if (!image) {
    problems.add('reference_image_not_ready', '参考图数据无效');
    return null;
  }
  // The reference is examined only once the image is ready, so an upload in progress isn't also
  // blamed for lacking one. The time checks below run in any state.
  if (image.status === 'uploading') problems.add('reference_image_uploading', '参考图仍在上传');
  else if (image.status === 'failed') problems.add('reference_image_failed', '存在上传失败的参考图');
  else if (image.status !== 'ready') problems.add('reference_image_not_ready', '参考图尚未准备完成');
  else if (!hasSafeReference(image)) {
    problems.add('reference_image_reference_invalid', '参考图必须使用安全的服务端资产 ID 和/或 HTTPS 地址');
  }
  const time = isStartTime(image.start_time_seconds, duration) ? image.start_time_seconds : null;
  if (time === null)
    problems.add('reference_image_start_time_invalid', '参考图开始时间必须为非负数且小于视频时长');
  // An invalid time is null here, so a first image at -1 gets both this problem and the one above.
  if (isFirst && time !== 0)
    problems.add('reference_image_first_start_time_invalid', '第一张参考图的开始时间必须为 0');
  // The first image needs an address even if its asset id has already satisfied
  // `hasSafeReference`; later images may have the id alone.
  if (isFirst && !safeHttpsUrl(image.url)) {
    problems.add('reference_image_first_url_required', '第一张参考图必须上传完成并保留安全的 HTTPS 地址');
  }
  return time;
}

function checkParameters(
  problems: DraftProblems,
  draft: PlainRecord,
  { options, numeric }: MotionTransferCapability,
): void {
  if (!options.resolutions.some((known) => known === draft.resolution)) {
    problems.add('resolution_invalid', '分辨率仅支持 480P 或 720P');
  }
  if (!options.qualityModes.some((known) => known === draft.quality_mode)) {
    problems.add('quality_mode_invalid', '质量模式仅支持 fast 或 quality');
  }
  for (const name of MOTION_NUMBERS) {
    // The problem code is built from the field's name, so `frame_rate` gives `frame_rate_invalid`.
    // Renaming a field changes its code as well.
    if (!inNumericRange(draft[name], numeric[name])) {
      problems.add(`${name}_invalid`, `${NUMBER_LABELS[name]}不符合服务端能力范围或步长`);
    }
  }
}
