import { stat } from 'node:fs/promises';
import { basename, isAbsolute, join } from 'node:path';
import type {
  DirectorMergeRequest,
  DirectorMergeResult,
  DirectorVideoProbe,
} from '../../contracts/bridge/videoChannels';
import { recordsIn } from '../../contracts/values/records';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import { uniqueStamp } from '../../contracts/values/stamps';
import type { HostContext } from '../bridge/HostContext';
import { replaceFile } from '../files/replaceFile';
import { usableName } from '../files/usableName';
import { CONTAINERS, execFileText, probeVideoFile } from './ffmpeg';
import { defaultDirectorProjectRoot, ensureDirectorProjectFolders } from './saveDirectorProject';

/** Joins shot videos of equal size and frame rate without re-encoding. */
export async function mergeDirectorVideos(
  host: Pick<HostContext, 'desktop'>,
  request: DirectorMergeRequest,
): Promise<DirectorMergeResult> {
  const paths = recordsIn(request.videos)
    .map(({ path }) => String(path ?? '').trim())
    .filter(Boolean);
  if (paths.length === 0) throw new Error('没有可合并的分镜视频');
  const folders = await ensureDirectorProjectFolders(
    request.projectDir?.trim() || defaultDirectorProjectRoot(host),
  );
  const probes = await Promise.all(paths.map(probeDirectorVideo));
  assertDirectorVideosCompatible(probes);

  const listPath = join(folders.logs, `concat_${uniqueStamp()}.txt`);
  await replaceFile(listPath, paths.map(concatLine).join('\n'));
  const name = `${safeFilePart(request.outputName || 'AI一键出片成片')}_${uniqueStamp()}.mp4`;
  const outputPath = join(folders.finalVideo, usableName(name));
  // The whitelist applies again, in case a clip was replaced by a playlist after its probe.
  const input = ['-format_whitelist', `concat,${CONTAINERS}`, '-f', 'concat', '-safe', '0', '-i', listPath];
  await execFileText('ffmpeg', ['-y', '-v', 'error', ...input, '-c', 'copy', outputPath], 120_000);
  await stat(outputPath);
  return { ok: true, outputPath, outputDir: folders.finalVideo, probes };
}

async function probeDirectorVideo(path: string): Promise<DirectorVideoProbe> {
  // A line break would add entries to the concat list.
  if (!isAbsolute(path) || /[\r\n]/.test(path)) throw new Error('分镜视频路径不合法');
  await stat(path);
  const {
    width,
    height,
    fps,
    durationSeconds: duration,
  } = await probeVideoFile(path, 30_000, 'r_frame_rate');
  if (![width, height, fps, duration].every((value) => value > 0))
    throw new Error(`无法读取视频参数：${basename(path)}`);
  return { path, width, height, fps: String(Number(fps.toFixed(3))), duration };
}

function assertDirectorVideosCompatible([first, ...others]: DirectorVideoProbe[]): void {
  for (const { width, height, fps } of others) {
    if (width !== first?.width || height !== first.height)
      throw new Error('分镜视频分辨率不一致，请重新生成或替换分镜结果');
    if (fps !== first.fps) throw new Error('分镜视频帧率不一致，请重新生成或替换分镜结果');
  }
}

function concatLine(path: string): string {
  const portable = process.platform === 'win32' ? path.replaceAll('\\', '/') : path;
  return `file '${portable.replaceAll("'", "'\\''")}'`;
}
