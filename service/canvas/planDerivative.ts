/*
 * Plans the runs that derive something from videos already on the canvas, such as clips, frames,
 * sound or a script. planDerivative picks the action by name and hands it a reader that turns a
 * node id into a probed source video. The action answers the files to make and the facts about
 * each result, and planDerivative wraps these in an order with the fixed price. Nothing on the
 * canvas is changed here.
 */
import type { SignedInCall } from '../http/Call';
import { fields, text, whole } from '../http/read';
import { Refusal } from '../http/refusals';
import type { OwedFile } from '../state/Files';
import { type Cut, cutPicture, cutVideo, findShots, joinVideos } from '../video/cutVideo';
import { filteredSound, filteredVideo, readSourceVideo, type SourceVideo } from '../video/sourceVideo';
import { processingOrder } from '../video/videoOrder';
import { type Canvas, entryOf, type Fields } from './Canvas';
import type { RunPlan } from './planRun';

/** In hundredths of a point, for any action. */
const PRICE = 50;

/**
 * Files and cards share one order: the first file belongs to media, the second to the first of
 * furtherCards, and so on. The run pairs them by index.
 */
type Output = Pick<RunPlan, 'media' | 'furtherCards'> & { files: OwedFile[] };
type Action = (params: Fields, read: (nodeId?: unknown) => Promise<SourceVideo>) => Promise<Output>;

/**
 * A missing value becomes the least one. The negated test also refuses NaN, which fails both
 * comparisons.
 */
function within(value: unknown, least: number, most: number): number {
  const number = Number(value ?? least);
  if (!(number >= least && number <= most)) throw new Refusal('badRequest', `${value} is out of range`);
  return number;
}

/** An end of 0, or none, means the end of the video. */
function cutOf(source: SourceVideo, { start_seconds, end_seconds }: Fields): Cut {
  const start = within(start_seconds, 0, source.seconds);
  // An end past the video is pulled back to its length: in a video of 10 seconds, start 3 gives 7
  // seconds with end 0 and also with end 20.
  const end = Math.min(source.seconds, Number(end_seconds) || source.seconds);
  // Refuses an end that is at or before the start: start 3 and end 2 would give -1.
  return { source, start, seconds: within(end - start, 0.04, Infinity) };
}

const videoMedia = (duration_seconds: number) => ({
  file_name: 'video.mp4',
  mime_type: 'video/mp4',
  duration_seconds,
  attributes: { duration_seconds, media_type: 'video' },
});
const PICTURE = { file_name: 'frame.png', mime_type: 'image/png' };

export const derivativeActions: Record<string, Action> = {
  // Every strategy gives nine evenly spaced frames of its share of the video.
  async video_keyframe_grid(params, read) {
    const source = await read();
    const count = whole(params.max_grid_images, 1, 1, 8);
    // Each grid covers an equal share. With two grids, 18 seconds split into shares of 9, starting
    // at 0 and 9.
    const seconds = source.seconds / count;
    // Nine frames per share fill the 3x3 tile: a share of 9 seconds is sampled at 1 frame per
    // second. A height of -2 keeps the proportions and an even number.
    const filter = `fps=${9 / seconds},scale=320:-2,tile=3x3`;
    const files = Array.from({ length: count }, (_, index) =>
      cutPicture({ source, start: index * seconds, seconds }, filter),
    );
    return { files, media: PICTURE };
  },
  async video_shot_clips(_, read) {
    const shots = await findShots(await read());
    // The default keeps media defined when no shot is found.
    const [media = videoMedia(0), ...furtherCards] = shots.map(({ seconds }) => videoMedia(seconds));
    return { files: shots.map(cutVideo), media, furtherCards };
  },
  async video_audio_separate(_, read) {
    // The media_type here overrides the node's own type in the run's payload.
    const media = { file_name: 'sound.mp3', mime_type: 'audio/mpeg', media_type: 'audio' };
    return { files: [filteredSound(await read(), 'sound', 'anull')], media };
  },
  async video_script_breakdown(_, read) {
    const lines = (await findShots(await read())).map(
      ({ start, seconds }, index) =>
        `镜头 ${index + 1}（${start.toFixed(1)}–${(start + seconds).toFixed(1)} 秒）：展示商品。`,
    );
    // There is no file to make; the text itself travels in the payload, where planRun reads
    // markdown from input nodes.
    return {
      files: [],
      media: { file_name: 'script.md', mime_type: 'text/markdown', markdown: lines.join('\n') },
    };
  },
  async video_trim(params, read) {
    const cut = cutOf(await read(), params);
    return { files: [cutVideo(cut)], media: videoMedia(cut.seconds) };
  },
  async video_crop(params, read) {
    const source = await read();
    const [x, y] = [within(params.x, 0, 1), within(params.y, 0, 1)];
    const [width, height] = [within(params.width, 0.01, 1), within(params.height, 0.01, 1)];
    // The filter takes fractions of the frame: width 0.5 and x 0.25 of a picture 1920 wide keep
    // 960 pixels from 480 on.
    const filter = `crop=iw*${width}:ih*${height}:iw*${x}:ih*${y}`;
    return { files: [filteredVideo(source, filter)], media: videoMedia(source.seconds) };
  },
  async video_frame_capture({ mode, position_seconds }, read) {
    const source = await read();
    // Stays 0.2 seconds short of the end, and at 0 for a shorter video. In a video of 10 seconds,
    // position 9.95 becomes 9.8, while 10.5 is refused.
    const last = Math.max(0, source.seconds - 0.2);
    const start = mode === 'last' ? last : Math.min(last, within(position_seconds, 0, source.seconds));
    return { files: [cutPicture({ source, start, seconds: 1 }, 'null')], media: PICTURE };
  },
  async video_concat(params, read) {
    const clips = Array.isArray(params.clips) ? params.clips.map(fields) : [];
    within(clips.length, 2, 8);
    // The reads run together, but Promise.all keeps the order of the clips. A clip without a node
    // id falls back to the spec's source node.
    const cuts = await Promise.all(clips.map(async (clip) => cutOf(await read(clip.source_node_id), clip)));
    // At most 2 seconds, and at most half of the shortest clip: clips of 4, 3 and 5 seconds allow
    // 1.5.
    const transition = within(
      params.transition_seconds,
      0,
      Math.min(2, ...cuts.map((cut) => cut.seconds / 2)),
    );
    // Neighbours overlap by one transition, so there is one fewer than there are clips. Starting
    // the sum at transition adds that one back: 4, 3 and 5 seconds with a transition of 1 give 10.
    const seconds = cuts.reduce((sum, cut) => sum + cut.seconds - transition, transition);
    return { files: [joinVideos(cuts, transition)], media: videoMedia(within(seconds, 0, 180)) };
  },
};

/** What the history calls the work. */
const NAMES: Record<string, string> = {
  video_keyframe_grid: '视频抽帧',
  video_shot_clips: '按镜头拆分',
  video_audio_separate: '音视频分离',
  video_script_breakdown: '脚本拆解',
  video_trim: '视频裁剪',
  video_crop: '画面裁剪',
  video_frame_capture: '视频取帧',
  video_concat: '视频拼接',
};

/** Looks at the source videos, and answers what a derived node's run makes of them. */
export async function planDerivative(canvas: Canvas, spec: Fields, call: SignedInCall): Promise<RunPlan> {
  const name = text(spec.action);
  // The own-property test keeps inherited names such as 'constructor' from passing as actions.
  const action = Object.hasOwn(derivativeActions, name) && derivativeActions[name];
  if (!action) throw new Refusal('badRequest', `action ${name}`);
  const read = (nodeId = spec.source_node_id) =>
    readSourceVideo(call, text(entryOf(canvas.nodes, nodeId).current_payload?.download_url));
  // The files go into the order; the rest of the output is already part of the plan.
  const { files, ...plan } = await action(fields(spec.params), read);
  return { ...plan, prompt: NAMES[name] ?? name, order: processingOrder(name, files, PRICE) };
}
