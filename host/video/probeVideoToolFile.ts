import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { errorCode } from '../files/errorCode';
import { probeVideoFile, type VideoFacts } from './ffmpeg';

const maxBytes = 5 * 1024 ** 3;

/** Reads a video that the user picked for a tool. Rejects with a code, which the page puts into words. */
export async function probeVideoToolFile(path: unknown): Promise<VideoFacts> {
  const isVideoPath = typeof path === 'string' && isAbsolute(path) && /\.(?:mp4|mov|webm)$/i.test(path);
  const file = isVideoPath ? await stat(path).catch(() => null) : null;
  if (!isVideoPath || !file?.isFile() || file.size === 0 || file.size > maxBytes)
    throw new Error('invalid_video_file');
  const facts = await probeVideoFile(path).catch((error: unknown) => {
    // A missing ffprobe is not the file's fault.
    if (errorCode(error) === 'ENOENT') throw error;
    return null;
  });
  if (!facts || !Object.values(facts).every((value) => value > 0)) throw new Error('invalid_video_metadata');
  return facts;
}
