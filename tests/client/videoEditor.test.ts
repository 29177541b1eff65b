/*
 * Drives the video editor in a running client with a generated six-second film and measures the
 * results with ffmpeg. The tests share one client, one source file and the page's localStorage,
 * and their order matters: the first leaves a stored project, which the second rewrites and
 * reopens. Exports travel from the page to Node as lists of numbers, and probe turns them back
 * into a file. The last test calls the page's trimMp4 directly.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ffmpeg, MP4, probeMedia } from '../../service/video/ffmpeg';
import { drive } from './drive';
import { driveBoard } from './driveBoard';
import { launchClient, type TestClient } from './launchClient';
import { signIn } from './signIn';

let client: TestClient;
let source: string;
const { button, chooseFiles, openDevelopmentPage, axeViolations, screenshots } = drive(() => client);
const { pointIn, drag } = driveBoard(() => client);

beforeAll(async () => {
  client = await launchClient();
  source = join(client.home, 'source.mp4');
  // Six seconds with sound; the left half is red and the right half is blue.
  const graph = 'color=red:s=320x360:r=30[a];color=blue:s=320x360:r=30[b];[a][b]hstack;sine=r=44100';
  await ffmpeg(['-filter_complex', graph, '-t', '6', ...MP4, source]);
  await signIn(client);
  await client.page.getByRole('dialog').waitFor({ state: 'detached' });
  await openDevelopmentPage('video_editor');
});
afterAll(() => client?.close());

/**
 * Takes one row from the middle of the first frame as raw RGB, three bytes a pixel, so pixel x
 * starts at byte 3x. colourAt rounds each channel to 0 or 1, which absorbs the losses of
 * compression: blue reads 0,0,1.
 */
async function probe(bytes: number[]) {
  const path = join(client.home, 'result.mp4');
  writeFileSync(path, Buffer.from(bytes));
  const row = join(client.home, 'row.rgb');
  await ffmpeg(['-i', path, '-vf', 'format=rgb24,crop=iw:1', '-frames:v', '1', '-f', 'rawvideo', row]);
  const pixels = readFileSync(row);
  const colourAt = (x: number) =>
    [...pixels.subarray(x * 3, x * 3 + 3)].map((value) => Math.round(value / 255));
  const levels = await ffmpeg([
    '-i',
    path,
    '-af',
    'astats=metadata=1,ametadata=print:file=-',
    '-f',
    'null',
    '-',
  ]);
  // astats keeps adding up, so the last printed level covers the whole sound. Without a match the
  // result is NaN, and that counts as not audible.
  const peak = Number([...levels.matchAll(/Overall\.Peak_level=(\S+)/g)].at(-1)?.[1]);
  return { ...(await probeMedia(path)), colourAt, isAudible: peak > -30 };
}

async function exportVideo() {
  await button('开始导出').click();
  const link = client.page.getByRole('link', { name: /^已导出剪辑：clip\.mp4/ });
  return probe(
    await link.evaluate(async ({ href }: HTMLAnchorElement) => [
      ...new Uint8Array(await (await fetch(href)).arrayBuffer()),
    ]),
  );
}

const storedProjects = () =>
  client.page.evaluate(() =>
    Object.entries(localStorage).filter(([key]) => key.startsWith('orvx.video-editor.project')),
  );

test('a video is trimmed, cropped without stretching and exported with its sound', async () => {
  await chooseFiles([source]);
  const [start, end] = [await pointIn(button('调整起点')), await pointIn(button('调整终点'))];
  // The handles lie six seconds apart, so a sixth of the distance is one second. Moving the start
  // by one and the end back by two leaves 1 to 4, hence 3.0 s.
  const second = (end.x - start.x) / 6;
  await drag(start, { ...start, x: start.x + second });
  await drag(end, { ...end, x: end.x - 2 * second });
  await client.page.getByText('3.0 s', { exact: true }).waitFor();
  await button('画面').click();
  // Only the horizontal part of this drag counts for the left edge: the upper handle sits at half
  // the width, so 640 becomes 320 and the height stays 360.
  await drag(await pointIn(button('调整裁剪范围：左')), await pointIn(button('调整裁剪范围：上')));
  await client.page.getByText('320 × 360').waitFor();
  expect(await axeViolations()).toEqual([]);
  await screenshots('crop');
  await expect.poll(async () => (await storedProjects())[0]?.[1]).toMatch(/"x":0\.(5|49)/);

  const result = await exportVideo();
  expect(result).toMatchObject({ width: 640, height: 360, isAudible: true });
  expect(Math.abs(result.seconds - 3)).toBeLessThanOrEqual(1 / 30);
  // The crop, 320 wide, stands in the middle of a frame 640 wide, from 160 to 480. So 140 and 500
  // are black bars, while 180 and 460 are blue; a stretched picture would be blue at all four.
  expect([140, 180, 460, 500].map(result.colourAt).join(' ')).toBe('0,0,0 0,0,1 0,0,1 0,0,0');
});

test('a stored project comes back; its clips are split, removed and exported', async () => {
  const [[key = '', stored = ''] = []] = await storedProjects();
  const clips = [
    { id: 'one', name: '开场', sourceInUs: 0, sourceOutUs: 4e6 },
    { id: 'two', name: '收尾', sourceInUs: 4e6, sourceOutUs: 9e6, playbackRate: 2 },
  ];
  const project = JSON.stringify({ ...JSON.parse(stored), tracks: [{ id: 'video', type: 'video', clips }] });
  await client.page.evaluate(([name = '', text = '']) => localStorage.setItem(name, text), [key, project]);
  await chooseFiles([source]);
  await client.page.getByText('3.0 s', { exact: true }).waitFor();
  await button('多轨').click();
  await button('+ 音轨').click();
  await button(/^开场/).click();
  expect(await axeViolations()).toEqual([]);
  await screenshots('timeline');
  // The split halves the four seconds of the first clip. With one half deleted, two seconds
  // remain, and the second clip adds (6 - 4) / 2 = 1, three in all.
  await button('分割').click();
  await button(/^开场/).first().click();
  await client.page.keyboard.press('Delete');
  await client.page.getByText('2 个片段').waitFor();

  // The second clip stops at the source's end: two seconds at double speed.
  expect(Math.abs((await exportVideo()).seconds - 3)).toBeLessThanOrEqual(1 / 30);
});

test('trimMp4 cuts a span, stops when its signal fires and refuses other files', async () => {
  const { bytes, failures } = await client.page.evaluate(
    async (content) => {
      type Engine = { trimMp4(file: File, span: object): Promise<File> };
      const { trimMp4 } = await (
        globalThis as unknown as { loadExportEngine(): Promise<Engine> }
      ).loadExportEngine();
      const video = new File([new Uint8Array(content)], 'source.mp4');
      const span = { startSeconds: 4, endSeconds: 60 };
      const controller = new AbortController();
      // Both start before the abort, so the first is stopped while under way. The second has the
      // right ending but text inside, so the refusal must rest on the content.
      const attempts = [
        trimMp4(video, { ...span, signal: controller.signal }),
        trimMp4(new File(['文字'], 'a.mp4'), span),
      ];
      controller.abort(new Error('已停止'));
      return {
        failures: await Promise.all(attempts.map((attempt) => attempt.catch(({ message }) => message))),
        bytes: [...new Uint8Array(await (await trimMp4(video, span)).arrayBuffer())],
      };
    },
    [...readFileSync(source)],
  );
  expect(failures).toEqual(['已停止', '这个文件不是可剪辑的视频']);
  const result = await probe(bytes);
  expect(result).toMatchObject({ width: 640, height: 360, fps: 30, isAudible: true });
  expect(Math.abs(result.seconds - 2)).toBeLessThanOrEqual(1 / 30);
});
