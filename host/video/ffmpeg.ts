import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { asPlainObject, type PlainRecord, recordsIn } from '../../contracts/values/records';

/** Runs a program without a shell and resolves to its standard output. */
export async function execFileText(program: string, options: string[], timeoutMs: number): Promise<string> {
  const { stdout } = await promisify(execFile)(program, options, {
    timeout: timeoutMs,
    windowsHide: true,
  }).catch((error: Error & { stderr?: string }) => {
    error.message = error.stderr?.trim() || error.message || `${program} failed`;
    throw error;
  });
  return stdout;
}

/** A value that the file doesn't state is 0. */
export interface VideoFacts {
  durationSeconds: number;
  fps: number;
  width: number;
  height: number;
}

/** Containers only: a playlist would make FFmpeg open whatever other files it names. */
export const CONTAINERS = 'mov,matroska,avi,flv,mpegts';

const finiteOrZero = (value: number): number => (Number.isFinite(value) ? value : 0);

interface MediaTracks {
  durationSeconds: number;
  /** The first of each kind, with the fields that ffprobe reports. */
  video: PlainRecord;
  audio: PlainRecord | undefined;
}

/** Reads a file given by its absolute path. */
export async function probeTracks(path: string): Promise<MediaTracks> {
  const shown = ['-show_streams', '-show_format', '-show_data_hash', 'md5'];
  const options = ['-v', 'error', '-format_whitelist', CONTAINERS, ...shown];
  const report = asPlainObject(
    JSON.parse(await execFileText('ffprobe', [...options, '-of', 'json', '-i', path], 30_000)),
  );
  const first = (kind: string) => recordsIn(report.streams).find(({ codec_type }) => codec_type === kind);
  const durationSeconds = finiteOrZero(Number(asPlainObject(report.format).duration));
  return { durationSeconds, video: first('video') ?? {}, audio: first('audio') };
}

/** Frames a second, from ffprobe's fraction. */
export function frameRate(fraction: unknown): number {
  const [frames = 0, perSeconds = 1] = String(fraction).split('/').map(Number);
  return finiteOrZero(frames / perSeconds);
}

export async function probeVideoFile(path: string): Promise<VideoFacts> {
  const { durationSeconds, video } = await probeTracks(path);
  return {
    durationSeconds,
    fps: frameRate(video.avg_frame_rate),
    width: finiteOrZero(Number(video.width)),
    height: finiteOrZero(Number(video.height)),
  };
}
