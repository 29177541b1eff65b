import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { asPlainObject, recordsIn } from '../../contracts/values/records';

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

/** Reads the first video track of a file, given by its absolute path. */
export async function probeVideoFile(
  path: string,
  timeoutMs = 30_000,
  rate: 'avg_frame_rate' | 'r_frame_rate' = 'avg_frame_rate',
): Promise<VideoFacts> {
  const entries = `stream=width,height,${rate}:format=duration`;
  const options = [
    '-v',
    'error',
    '-format_whitelist',
    CONTAINERS,
    '-select_streams',
    'v:0',
    '-show_entries',
    entries,
  ];
  const report = asPlainObject(
    JSON.parse(await execFileText('ffprobe', [...options, '-of', 'json', '-i', path], timeoutMs)),
  );
  const [stream = {}] = recordsIn(report.streams);
  const [frames = 0, perSeconds = 1] = String(stream[rate]).split('/').map(Number);
  return {
    durationSeconds: finiteOrZero(Number(asPlainObject(report.format).duration)),
    fps: finiteOrZero(frames / perSeconds),
    width: finiteOrZero(Number(stream.width)),
    height: finiteOrZero(Number(stream.height)),
  };
}
