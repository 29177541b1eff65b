import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** For uploaded files: a playlist would make FFmpeg open other files. Put it before `-i`. */
export const MEDIA_ONLY = ['-format_whitelist', 'mov,matroska,avi,mp3,wav,ogg,flac,aac'];

/** H.264 and AAC with the index in front, so that the file plays and seeks while it loads. */
export const MP4 =
  '-c:v libx264 -preset ultrafast -crf 30 -g 24 -pix_fmt yuv420p -c:a aac -b:a 48k -threads 2 -movflags +faststart'.split(
    ' ',
  );

/** Runs FFmpeg and answers what it printed; `input` is what it reads from `pipe:0`. */
export async function ffmpeg(options: string[], input?: Buffer): Promise<string> {
  const running = run('ffmpeg', ['-v', 'error', '-y', ...options]);
  // A failed FFmpeg stops reading; its exit reports the reason.
  running.child.stdin?.on('error', () => {}).end(input);
  return (await running).stdout;
}

export interface MediaFacts {
  seconds: number;
  /** 0 for a file without a picture. */
  width: number;
  height: number;
  fps: number;
  hasSound: boolean;
}

interface ProbeReport {
  format: { duration?: string };
  streams: { codec_type: string; width?: number; height?: number; avg_frame_rate?: string }[];
}

/** Rejects when the file is no video or sound. */
export async function probeMedia(path: string): Promise<MediaFacts> {
  const { stdout } = await run('ffprobe', [
    '-v',
    'error',
    ...MEDIA_ONLY,
    '-show_format',
    '-show_streams',
    '-of',
    'json',
    path,
  ]);
  const { format, streams } = JSON.parse(stdout) as ProbeReport;
  const picture = streams.find((stream) => stream.codec_type === 'video');
  const [frames = 0, per = 1] = (picture?.avg_frame_rate ?? '0/1').split('/').map(Number);
  return {
    seconds: Number(format.duration ?? 0),
    width: picture?.width ?? 0,
    height: picture?.height ?? 0,
    fps: frames / per || 0,
    hasSound: streams.some((stream) => stream.codec_type === 'audio'),
  };
}
