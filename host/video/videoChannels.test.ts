import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import type { IncomingHttpHeaders } from 'node:http';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testHost } from '../bridge/testing/testHost';
import { testServer, testService } from '../cloud/testing/testService';
import { registerVideoChannels } from './registerVideoChannels';
import { writeClip } from './testing/writeClip';

const mp4 = Buffer.concat([
  Buffer.from('\0\0\0\x18ftypisom\0\0\0\0isommp41', 'latin1'),
  Buffer.alloc(5000, 7),
]);
const mp3 = Buffer.from('ID3\x03\0 and the sound');

async function start() {
  const headersSeen: IncomingHttpHeaders[] = [];
  const developmentService = await testService(({ url = '', headers }, response) => {
    headersSeen.push(headers);
    const send = (type: string, body: Buffer | string) =>
      response.writeHead(200, { 'content-type': type }).end(body);
    if (url === '/gone') response.writeHead(404).end();
    else if (url === '/page') send('text/html', '<html>请先登录，再下载这个视频</html>');
    else if (url === '/disguised') send('video/mp4', '<html>请先登录，再下载这个视频</html>');
    else if (url === '/untyped') send('application/octet-stream', mp4);
    else if (url === '/sound') send('audio/mpeg', mp3);
    else if (url === '/stalled') response.writeHead(200, { 'content-type': 'video/mp4' }).write(mp4);
    else if (url === '/cut')
      response.writeHead(200, { 'content-length': 99_999 }).write(mp4, () => response.destroy());
    else if (url === '/slow') {
      response.writeHead(200, { 'content-type': 'video/mp4', 'content-length': mp4.length * 2 });
      setTimeout(() => response.write(mp4, () => response.end(mp4)), 250);
    } else send('video/mp4', mp4);
  });
  const host = testHost({ developmentService });
  registerVideoChannels(host);
  const folder = host.desktop.folders.path('downloads');
  return { host, folder, headersSeen, web: (path: string) => `https://${developmentService.name}${path}` };
}

test.each([
  ['video', '/untyped', '../a:b.mp4', '保存视频', '.._a_b.mp4', mp4],
  ['voice', '/sound', '声'.repeat(100), '保存音频', `${'声'.repeat(80)}.mp3`, mp3],
] as const)(
  'a %s result is saved at the chosen path',
  async (kind, path, fileName, title, proposed, content) => {
    const { host, folder, web } = await start();
    const request = { url: web(path), kind, fileName };
    expect(await host.call(channels.saveVideoToolResult, request)).toMatchObject({
      ok: false,
      canceled: true,
    });
    expect(host.desktop.dialogsShown).toMatchObject([{ title, defaultPath: join(folder, proposed) }]);

    const target = join(folder, 'chosen');
    writeFileSync(target, 'older');
    host.desktop.answers.save.push(target);
    expect(await host.call(channels.saveVideoToolResult, request)).toMatchObject({ ok: true, path: target });
    expect(readFileSync(target)).toEqual(content);
  },
);

test.each([
  ['/gone', '文件已失效'],
  ['/cut', '下载失败'],
  ['/disguised', '不是有效的视频'],
])('a failed download of %s leaves the file that was there whole', async (path, error) => {
  const { host, folder, web } = await start();
  const target = join(folder, 'a.mp4');
  writeFileSync(target, 'older');
  host.desktop.answers.save.push(target);
  const reply = await host.call(channels.saveVideoToolResult, {
    url: web(path),
    kind: 'video',
    fileName: 'a.mp4',
  });
  expect(reply).toEqual({ ok: false, canceled: false, path: '', error: expect.stringContaining(error) });
  expect([readdirSync(folder), readFileSync(target, 'utf8')]).toEqual([['a.mp4'], 'older']);
});

test('a download to a chosen path is noted, so that the next start removes what a kill leaves of it', async () => {
  const { host, folder, web } = await start();
  host.desktop.answers.save.push(join(folder, 'a.mp4'));
  void host.call(channels.saveVideoToolResult, { url: web('/stalled'), kind: 'video', fileName: 'a.mp4' });
  await expect.poll(() => readdirSync(folder)).not.toEqual([]);
  const notes = join(host.userData, 'unfinished-saves');
  const noted = readdirSync(notes).map((name) => readFileSync(join(notes, name), 'utf8'));
  expect(noted).toEqual(readdirSync(folder).map((name) => join(folder, name)));
});

test('a direct link is downloaded with progress, and never over an earlier file', async () => {
  const { host, folder, web } = await start();
  const download = (path: string, requestId?: string) =>
    host.call(channels.localWatermarkRemove, { sourceUrl: web(path), outputDir: folder, requestId });
  await download('/slow', 'r1');
  const reports = host.desktop.mainWindow.page.sent.map(({ payload }) => payload);
  const total = mp4.length * 2;
  expect(reports.slice(0, 2)).toMatchObject([{ requestId: 'r1', bytes: 0, total: 0 }, { total }]);
  expect(reports.at(-1)).toEqual({ requestId: 'r1', bytes: total, total });

  const link = `/${encodeURIComponent('../新品')}.mp4?token=1`;
  const [first, second] = await Promise.all([download(link), download(link)]);
  expect(first).toMatchObject({ ok: true, status: 'completed', title: '_新品', outputDir: folder });
  expect(first.fileName).toMatch(/^_新品_\d{17}_\w{6}\.mp4$/);
  expect([readFileSync(first.filePath), readFileSync(second.filePath)]).toEqual([mp4, mp4]);
  expect(readdirSync(folder)).toHaveLength(3);
  expect(host.desktop.mainWindow.page.sent).toHaveLength(reports.length);
});

test('links that are no public video are refused, and leave no file', async () => {
  const { host, folder, web } = await start();
  const local = await testServer((_request, response) =>
    response.writeHead(200, { 'content-type': 'video/mp4' }).end(mp4),
  );
  for (const [sourceUrl, outputDir, error] of [
    [' ', folder, '请粘贴需要处理的视频链接'],
    ['file:///etc/hosts', folder, '仅支持 http 或 https'],
    [web('/a.mp4'), 'relative', '完整路径'],
    [web('/page'), folder, '不是有效的视频'],
    [web('/disguised'), folder, '不是有效的视频'],
    [web('/untyped'), folder, '不是有效的视频'],
    [`${local}/a.mp4`, folder, '只能下载公网地址'],
  ] as const) {
    expect(await host.call(channels.localWatermarkRemove, { sourceUrl, outputDir })).toMatchObject({
      ok: false,
      sourcePlatform: 'unknown',
      error: expect.stringContaining(error),
    });
  }
  expect(readdirSync(folder)).toEqual([]);
});

test('remote media goes into the given folder under a free name, with the given headers', async () => {
  const { host, folder, web, headersSeen } = await start();
  const save = (url: string) =>
    host.call(channels.saveRemoteMedia, {
      url,
      fileName: 'a/b.mov',
      headers: { Authorization: 'Bearer t' },
      outputDir: folder,
    });
  const paths = [(await save(web('/a'))).path, (await save(web('/a'))).path];
  expect(paths).toEqual([join(folder, 'a_b.mov'), join(folder, 'a_b_1.mov')]);
  expect(headersSeen[0]?.authorization).toBe('Bearer t');
  expect((await save('ftp://example.com/a')).error).toBe('仅支持 http 或 https 下载地址。');
  expect((await save(web('/page'))).ok).toBe(false);
});

test('remote media without a folder is saved at the chosen path, unless the dialog is cancelled', async () => {
  const { host, folder, web, headersSeen } = await start();
  const save = () => host.call(channels.saveRemoteMedia, { url: web('/a'), fileName: 'a.mp4' });
  expect(await save()).toEqual({ ok: false, canceled: true, path: '', error: '' });
  expect(headersSeen).toEqual([]);
  const target = join(folder, 'chosen.mp4');
  host.desktop.answers.save.push(target);
  expect(await save()).toMatchObject({ ok: true, path: target });
  expect(readFileSync(target)).toEqual(mp4);
});

test('a batch saves what it can into a new folder and names what failed', async () => {
  const { host, folder, web } = await start();
  const save = (...urls: string[]) =>
    host.call(channels.saveHiddenWatermarkBatch, {
      items: urls.map((resultUrl, at) => ({ resultUrl, index: at + 1 })),
    });
  expect(await save('')).toMatchObject({ ok: false, failures: ['没有可保存的成功结果。'] });
  expect(await save(web('/a'))).toMatchObject({ ok: false, canceled: true });
  host.desktop.answers.open.push([folder]);
  const reply = await save(web('/a'), web('/gone'), 'no address', web('/b'));
  expect(reply).toMatchObject({ ok: false, savedCount: 2, failures: [expect.stringContaining('第 2 个')] });
  expect(basename(reply.path)).toMatch(/^暗水印去除结果_\d{8}_\d{6}$/);
  expect(readdirSync(reply.path)).toEqual(['暗水印去除_01.mp4', '暗水印去除_04.mp4']);
});

test('a picked video is measured; other files and playlists are refused', async () => {
  const { host, folder } = await start();
  const probe = (name: string) => host.call(channels.probeVideoToolFile, join(folder, name));
  const video = join(folder, '视频.MP4');
  writeClip(video, '64x48', '30000/1001');
  expect(await probe('视频.MP4')).toEqual({
    durationSeconds: expect.closeTo(1, 1),
    fps: expect.closeTo(29.97),
    width: 64,
    height: 48,
  });

  writeFileSync(join(folder, 'empty.mp4'), '');
  writeFileSync(join(folder, 'a.txt'), readFileSync(video));
  writeFileSync(join(folder, 'list.mp4'), "ffconcat version 1.0\nfile 'plain.mp4'\nduration 1\n");
  writeFileSync(join(folder, 'plain.mp4'), readFileSync(video));
  for (const name of ['empty.mp4', 'a.txt', 'missing.mp4'])
    await expect(probe(name)).rejects.toThrow('invalid_video_file');
  await expect(probe('list.mp4')).rejects.toThrow('invalid_video_metadata');
});
