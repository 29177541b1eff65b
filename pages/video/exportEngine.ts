import { registerAacEncoder } from '@mediabunny/aac-encoder';
import {
  AudioBufferSource,
  BlobSource,
  BufferTarget,
  CanvasSource,
  canEncodeAudio,
  Input,
  type InputAudioTrack,
  type InputVideoTrack,
  MATROSKA,
  MP4,
  Mp4OutputFormat,
  Output,
  QTFF,
  Quality,
  VideoSampleSink,
  WEBM,
} from 'mediabunny';
import type { CanvasBox } from '../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../contracts/errors/customerMessage';
import { DEFAULT_CRF, type ExportPlan, SECOND_US, videoBitrate } from './ExportPlan';
import { readSound, type SoundSpan } from './readSound';

export interface ExportOptions {
  inputs: { source: File };
  /** The name of the exported file. */
  outputPath: string;
  includeAudio: boolean;
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
}

interface Source {
  video: InputVideoTrack;
  audio: InputAudioTrack | null;
  seconds: number;
  width: number;
  height: number;
}

interface Span extends SoundSpan {
  frames: number;
  crop: CanvasBox;
}

const AUDIO_BITRATE = 192_000;
const MAX_FPS = 60;

/** Renders the segments of a plan one after the other into an MP4 file. */
export const renderExport = (plan: ExportPlan, options: ExportOptions): Promise<File> =>
  withSource(options.inputs.source, (source) => render(source, plan, options));

/** A span of a video at its own size and frame rate, with its sound. */
export function trimMp4(
  file: File,
  { startSeconds, endSeconds, signal }: { startSeconds: number; endSeconds: number; signal?: AbortSignal },
): Promise<File> {
  return withSource(file, async (source) => {
    const { averagePacketRate } = await source.video.computePacketStats(120);
    const segment = {
      inputIndex: 0,
      sourceInUs: startSeconds * SECOND_US,
      sourceOutUs: endSeconds * SECOND_US,
      crop: null,
    };
    const fps = Math.min(MAX_FPS, Math.round(averagePacketRate) || 30);
    return render(
      source,
      { tracks: [{ type: 'video', segments: [segment] }], output: { ...source, fps } },
      { outputPath: `${file.name.replace(/\.\w+$/, '')}-剪辑.mp4`, includeAudio: true, signal },
    );
  });
}

async function withSource(file: File, use: (source: Source) => Promise<File>): Promise<File> {
  const input = new Input({ source: new BlobSource(file), formats: [MP4, QTFF, MATROSKA, WEBM] });
  try {
    const video = await input.getPrimaryVideoTrack().catch(() => null);
    if (!video) throw new UserRefusal('这个文件不是可剪辑的视频');
    if (!(await video.canDecode())) throw new UserRefusal('暂不支持这个视频的编码格式');
    return await use({
      video,
      audio: await input.getPrimaryAudioTrack(),
      seconds: await video.computeDuration(),
      width: await video.getDisplayWidth(),
      height: await video.getDisplayHeight(),
    });
  } finally {
    input.dispose();
  }
}

/** Spans stop at the source's end and last whole frames, so that picture and sound stay together. */
function spansOf({ seconds, width, height }: Source, { tracks, output }: ExportPlan): Span[] {
  return tracks[0].segments.flatMap(({ sourceInUs, sourceOutUs, playbackRate: rate = 1, crop }) => {
    const start = sourceInUs / SECOND_US;
    const end = Math.min(seconds, sourceOutUs / SECOND_US);
    const frames = Math.round(((end - start) / rate) * output.fps);
    const span = { start, rate, frames, seconds: frames / output.fps };
    return frames > 0 ? { ...span, crop: crop ?? { x: 0, y: 0, width, height } } : [];
  });
}

async function render(source: Source, plan: ExportPlan, options: Omit<ExportOptions, 'inputs'>) {
  const { signal, onProgress } = options;
  const { width, height, fps, crf = DEFAULT_CRF } = plan.output;
  const spans = spansOf(source, plan);
  const total = spans.reduce((sum, { frames }) => sum + frames, 0);
  if (total === 0) throw new UserRefusal('所选区间内没有画面');
  const audio = options.includeAudio ? source.audio : null;
  if (audio && !(await audio.canDecode())) throw new UserRefusal('暂不支持这个视频的音轨格式');
  if (audio && !(await canEncodeAudio('aac'))) registerAacEncoder();

  // H.264 needs even sides.
  const canvas = new OffscreenCanvas(width - (width % 2), height - (height % 2));
  const output = new Output({ format: new Mp4OutputFormat(), target: new BufferTarget() });
  const bitrate = Math.round(videoBitrate({ width, height, fps, crf }));
  const pictures = new CanvasSource(canvas, { codec: 'avc', quality: new Quality({ bitrate }) });
  const sound = new AudioBufferSource({ codec: 'aac', quality: new Quality({ bitrate: AUDIO_BITRATE }) });
  output.addVideoTrack(pictures, { frameRate: fps });
  if (audio) output.addAudioTrack(sound);

  try {
    await output.start();
    let frame = 0;
    for (const span of spans) {
      for await (const _ of drawFrames(source.video, span, fps, canvas)) {
        signal?.throwIfAborted();
        await pictures.add(frame / fps, 1 / fps);
        frame += 1;
        onProgress?.(frame / total);
      }
      for await (const buffer of audio ? readSound(audio, span) : []) {
        signal?.throwIfAborted();
        await sound.add(buffer);
      }
    }
    await output.finalize();
    signal?.throwIfAborted();
  } catch (error) {
    if (output.state === 'started') await output.cancel();
    throw error;
  }
  return new File([output.target.buffer ?? ''], options.outputPath, { type: 'video/mp4' });
}

/** Draws each frame of the span in turn. A crop of another shape is centred between black bars. */
async function* drawFrames(video: InputVideoTrack, span: Span, fps: number, canvas: OffscreenCanvas) {
  const context = canvas.getContext('2d', { alpha: false });
  if (!context) throw new Error('No 2D context');
  const { x, y, width, height } = span.crop;
  const scale = Math.min(canvas.width / width, canvas.height / height);
  const [across, down] = [width * scale, height * scale];
  const [left, top] = [(canvas.width - across) / 2, (canvas.height - down) / 2];
  // The middle of a frame, because rounding could put its start into the frame before.
  const times = Array.from(
    { length: span.frames },
    (_, index) => span.start + ((index + 0.5) / fps) * span.rate,
  );
  context.clearRect(0, 0, canvas.width, canvas.height);
  for await (const sample of new VideoSampleSink(video).samplesAtTimestamps(times)) {
    sample?.draw(context, x, y, width, height, left, top, across, down);
    sample?.close();
    yield;
  }
}
