import { stat } from 'node:fs/promises';
import { basename, isAbsolute, join } from 'node:path';
import type {
  DirectorMergeRequest,
  DirectorMergeResult,
  DirectorVideoProbe,
} from '../../contracts/bridge/videoChannels';
import { type PlainRecord, recordsIn } from '../../contracts/values/records';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import { uniqueStamp } from '../../contracts/values/stamps';
import type { HostContext } from '../bridge/HostContext';
import { renameWithRetry } from '../files/renameWithRetry';
import { replaceFile } from '../files/replaceFile';
import { shortenName } from '../files/shortenName';
import { usableName } from '../files/usableName';
import { makeTemporaryFolder } from '../results/temporaryFolders';
import { CONTAINERS, execFileText, frameRate, probeTracks } from './ffmpeg';
import { defaultDirectorProjectRoot, ensureDirectorProjectFolders } from './saveDirectorProject';

interface ShotVideo {
  probe: DirectorVideoProbe;
  /** What pictures must have in common to be read as one track. */
  picture: string;
  /** Codec, sample rate, channels and header; empty for a silent clip. */
  sound: string;
}

/** Joins shot videos of equal size, frame rate and codec without re-encoding their pictures. */
export async function mergeDirectorVideos(
  host: Pick<HostContext, 'desktop' | 'userData'>,
  request: DirectorMergeRequest,
): Promise<DirectorMergeResult> {
  const paths = recordsIn(request.videos)
    .map(({ path }) => String(path ?? '').trim())
    .filter(Boolean);
  if (paths.length === 0) throw new Error('没有可合并的分镜视频');
  const folders = await ensureDirectorProjectFolders(
    request.projectDir?.trim() || defaultDirectorProjectRoot(host),
  );
  const shots = await Promise.all(paths.map(probeShot));
  assertCompatible(shots);

  await replaceFile(join(folders.logs, `concat_${uniqueStamp()}.txt`), paths.map(concatLine).join('\n'));
  const ending = `_${uniqueStamp()}.mp4`;
  const name = safeFilePart(request.outputName || 'AI一键出片成片');
  const outputPath = join(
    folders.finalVideo,
    usableName(shortenName(name, ending, folders.finalVideo) + ending),
  );
  const temporary = await makeTemporaryFolder(host, folders.finalVideo);
  try {
    await renameWithRetry(await joinShots(shots, temporary.path), outputPath);
  } finally {
    await temporary.remove();
  }
  return { ok: true, outputPath, outputDir: folders.finalVideo, probes: shots.map(({ probe }) => probe) };
}

async function probeShot(path: string): Promise<ShotVideo> {
  // A line break would add entries to the concat list.
  if (!isAbsolute(path) || /[\r\n]/.test(path)) throw new Error('分镜视频路径不合法');
  await stat(path);
  const { durationSeconds: duration, video, audio } = await probeTracks(path);
  const [width, height, fps] = [Number(video.width), Number(video.height), frameRate(video.r_frame_rate)];
  if (![width, height, fps, duration].every((value) => value > 0))
    throw new Error(`无法读取视频参数：${basename(path)}`);
  return {
    probe: { path, width, height, fps: String(Number(fps.toFixed(3))), duration },
    picture: pictureFormat(video),
    sound: audio ? [audio.codec_name, audio.sample_rate, audio.channels, audio.extradata_hash].join(' ') : '',
  };
}

/** Clips in MPEG-4 must have the same header, which can't be repeated within the pictures. */
function pictureFormat({ codec_name, pix_fmt, extradata_hash, side_data_list }: PlainRecord): string {
  const header = codec_name === 'mpeg4' ? extradata_hash : '';
  const turned = recordsIn(side_data_list).find(({ rotation }) => rotation)?.rotation;
  return [codec_name, pix_fmt, header, turned].join(' ');
}

function assertCompatible([first, ...others]: ShotVideo[]): void {
  for (const { probe, picture } of others) {
    if (probe.width !== first?.probe.width || probe.height !== first.probe.height)
      throw new Error('分镜视频分辨率不一致，请重新生成或替换分镜结果');
    if (probe.fps !== first.probe.fps) throw new Error('分镜视频帧率不一致，请重新生成或替换分镜结果');
    if (picture !== first.picture)
      throw new Error(`分镜视频编码不一致，请重新生成或替换：${basename(probe.path)}`);
  }
}

/** Resolves to the joined file, in `folder`. */
async function joinShots(shots: ShotVideo[], folder: string): Promise<string> {
  const [first = '', ...others] = new Set(shots.map(({ sound }) => sound));
  const isAlike = others.length === 0 && /^(?:aac |$)/.test(first);
  const { own, joined: joinedAs } = headerOptions(shots);
  const parts: string[] = [];
  for (const [index, { probe, sound }] of shots.entries()) {
    const part = join(folder, `${index}.mp4`);
    // Players read all of a file's pictures by one time scale, and its sound by one format.
    const tracks = isAlike ? ['-map', '0:a:0?', '-c', 'copy'] : evenSound(sound === '');
    await ffmpeg([
      '-i',
      probe.path,
      ...tracks,
      ...['-map', '0:v:0', '-video_track_timescale', '90000'],
      ...own,
      part,
    ]).catch((cause) => {
      throw new Error(`分镜视频无法合并，请重新生成或替换：${basename(probe.path)}`, { cause });
    });
    parts.push(part);
  }
  const list = join(folder, 'list.txt');
  await replaceFile(list, parts.map(concatLine).join('\n'));
  const joined = join(folder, 'joined.mp4');
  await ffmpeg(['-f', 'concat', '-safe', '0', '-i', list, '-c', 'copy', ...joinedAs, joined]);
  return joined;
}

/** A joined file has only the first clip's header. FFmpeg repeats that of H.264 within the pictures by itself. */
const headerOptions = ([first]: ShotVideo[]) =>
  first?.picture.startsWith('hevc')
    ? { own: ['-bsf:v', 'hevc_mp4toannexb', '-tag:v', 'hev1'], joined: ['-tag:v', 'hvc1'] }
    : { own: [], joined: [] };

/** Options that give a clip a stereo track of one format, a silent one if it has none. */
const evenSound = (isSilent: boolean): string[] => [
  ...(isSilent ? ['-f', 'lavfi', '-i', 'anullsrc=r=48000:cl=stereo', '-shortest'] : []),
  ...['-map', isSilent ? '1:a' : '0:a:0', '-c:v', 'copy', '-c:a', 'aac', '-ar', '48000', '-ac', '2'],
];

/** The whitelist applies again, in case a clip was replaced by a playlist after its probe. */
const ffmpeg = (options: string[]): Promise<string> =>
  execFileText(
    'ffmpeg',
    ['-y', '-v', 'error', '-format_whitelist', `concat,lavfi,${CONTAINERS}`, ...options],
    120_000,
  );

function concatLine(path: string): string {
  const portable = process.platform === 'win32' ? path.replaceAll('\\', '/') : path;
  return `file '${portable.replaceAll("'", "'\\''")}'`;
}
