/*
 * Generates small clips with FFmpeg, merges them and inspects the output with ffprobe or a full
 * decode. The cases cover clips that can be joined despite different time scales, sound or
 * headers, and clips that must be refused with a message that tells why. Each test has its own
 * host folder, with the clips at its top and the merged result under `project`.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testHost } from '../bridge/testing/testHost';
import { execFileText, probeTracks } from './ffmpeg';
import { mergeDirectorVideos } from './mergeDirectorVideos';
import { writeClip } from './testing/writeClip';

// Each case starts several FFmpeg processes, which can outlast Vitest's default of five seconds.
vi.setConfig({ testTimeout: 120_000 });

/**
 * Adds a second input with one second of sound; without it a clip is silent.
 */
const sine = ['-f', 'lavfi', '-i', 'sine=duration=1'];

test('clips of several encoders, one of them silent, play one after the other', async () => {
  const host = testHost();
  const path = (name: string) => join(host.userData, name);
  writeClip(path('a.mp4'), undefined, undefined, ['-video_track_timescale', '12800']);
  writeClip(path('b.mp4'), undefined, undefined, [...sine, '-video_track_timescale', '90000']);
  writeClip(path('c.mkv'), undefined, undefined, [...sine, '-ar', '48000', '-ac', '2']);
  const clips = ['a.mp4', 'b.mp4', 'c.mkv'];
  // Both orders matter, because the joined file takes its header from the first clip: once a
  // silent MP4, once a Matroska file with stereo sound.
  for (const names of [clips, clips.toReversed()]) {
    const videos = names.map((name) => ({ path: path(name) }));
    const { outputPath } = await mergeDirectorVideos(host, { projectDir: path('project'), videos });
    const { video, audio } = await probeTracks(outputPath);
    // Ten pictures from each of three clips. A wrong time scale would keep this count but change
    // the durations below, which may be off by less than half a second.
    expect(Number(video.nb_frames)).toBe(30);
    expect(Number(video.duration)).toBeCloseTo(3, 0);
    expect(Number(audio?.duration)).toBeCloseTo(3, 0);
  }
});

// Each row differs from `a.mp4` in one respect: size, frame rate, codec or a name with a line
// break. The last is refused by its path alone, before the file is looked up, so it needn't exist.
test.each([
  ['large.mp4', '128x96', 10, [], '分辨率不一致'],
  ['fast.mp4', '64x48', 20, [], '帧率不一致'],
  ['other.mp4', '64x48', 10, ['-c:v', 'mpeg4'], '编码不一致，请重新生成或替换：other.mp4'],
  ['a\nb.mp4', '64x48', 10, [], '路径不合法'],
])('a clip that cannot follow the first is refused: %j', async (name, size, rate, options, message) => {
  const host = testHost();
  writeClip(join(host.userData, 'a.mp4'));
  // Windows has no names with line breaks.
  if (!name.includes('\n')) writeClip(join(host.userData, name), size, rate, options);
  const videos = ['a.mp4', name].map((file) => ({ path: join(host.userData, file) }));
  const projectDir = join(host.userData, 'project');
  await expect(mergeDirectorVideos(host, { projectDir, videos })).rejects.toThrow(message);
  // The project folders are created before the clips are probed, so this one exists. It is still
  // empty because the refusal comes before any temporary folder is made.
  expect(readdirSync(join(projectDir, '成片'))).toEqual([]);
});

// H.265 headers are moved into the pictures, so clips with different ones can be joined. MPEG-4
// headers are compared and must match. FLAC sound is encoded anew as AAC, so its headers don't
// matter.
test.each([
  [['-c:v', 'libx265', '-x265-params', 'log-level=none'], ['-preset', 'ultrafast'], true],
  [['-c:v', 'mpeg4'], ['-mpeg_quant', '1'], false],
  [[...sine, '-c:a', 'flac'], ['-compression_level', '0'], true],
])('clips of %j with other headers are joined whole or refused', async (codec, other, canJoin) => {
  const host = testHost();
  const path = (name: string) => join(host.userData, name);
  writeClip(path('a.mkv'), undefined, undefined, codec);
  writeClip(path('b.mkv'), undefined, undefined, [...codec, ...other]);
  const videos = ['a.mkv', 'b.mkv'].map((name) => ({ path: path(name) }));
  const merged = mergeDirectorVideos(host, { projectDir: path('project'), videos });
  if (!canJoin) return expect(merged).rejects.toThrow('编码不一致，请重新生成或替换：b.mkv');
  const { outputPath } = await merged;
  // Decodes the whole file and discards the result. `-xerror` makes FFmpeg exit with a failure on
  // an error, which `execFileText` turns into a rejection.
  expect(
    await execFileText('ffmpeg', ['-v', 'error', '-xerror', '-i', outputPath, '-f', 'null', '-'], 60_000),
  ).toBe('');
});
