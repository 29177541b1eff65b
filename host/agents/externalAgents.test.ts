import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join, parse } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { features } from '../../service/agentAccess/accessCapabilities';
import { startService } from '../../service/startService';
import { plainClient } from '../../service/testing/plainClient';
import { localAssetRoot } from '../assets/localAssetIndex';
import { testHost } from '../bridge/testing/testHost';
import { hotProductsLocalStorePath } from '../hot-collector/library/hotProductStore';
import { probeVideoFile } from '../video/ffmpeg';
import { writeClip } from '../video/testing/writeClip';
import { agentServiceOrigin } from './agentService';
import { createExternalAgentStore } from './createExternalAgentStore';
import { authorizeByFolder } from './operations/authorizeByFolder';
import { startRunner } from './testing/startRunner';
import { validateExternalUploadTarget } from './uploads/validateExternalUploadTarget';
import { withUnlinkedFile } from './uploads/withUnlinkedFile';

vi.setConfig({ testTimeout: 120_000 });

const png = new Uint8Array(
  await sharp({ create: { width: 600, height: 600, channels: 3, background: 'red' } })
    .png()
    .toBuffer(),
);

async function start() {
  const service = await startService();
  const scopes = features.filter(({ enabled }) => enabled).map(({ key }) => key);
  return startRunner({ service, control: plainClient(service).control, scopes });
}

test('every operation completes inside its grants', async () => {
  const { host, folder, directory_id, grant, run, publish } = await start();
  const directory_grant_ids = [directory_id, await grant(localAssetRoot(host))];
  const done = async (name: string, input: object) => {
    const { status, result } = await run(name, input, { directory_grant_ids });
    expect(status, name).toBe('completed');
    return result;
  };
  const file = (relative_path: string) => ({ directory_id, relative_path });
  const read = (entry?: { relative_path: string }) => readFileSync(join(folder, entry?.relative_path ?? ''));
  writeFileSync(join(folder, 'a.png'), png);
  writeClip(join(folder, "it's.mp4"));
  const url = await publish('a.png', 'image/png', png);

  writeFileSync(join(folder, 'run.bat'), 'exit');
  const program = await run('asset_library/import', { files: [file('run.bat')] }, { directory_grant_ids });
  expect(program.status).toBe('failed');

  const id = (await done('asset_library/import', { files: [file('a.png')] })).items[0]?.id;
  expect(await done('asset_library/update', { id, name: 'Mug' })).toMatchObject({ item: { name: 'Mug' } });
  expect(await done('asset_library/list', { query: 'mu' })).toMatchObject({ total: 1, next_offset: null });
  expect((await run('asset_library/list', {})).result).toMatchObject({ total: 0 });
  expect((await run('asset_library/read', { id })).status).toBe('unknown');
  expect(await done('asset_library/read', { id, offset: 1, max_bytes: 3 })).toMatchObject({
    data_base64: btoa('PNG'),
    eof: false,
  });
  expect(await done('asset_library/delete', { id })).toEqual({ deleted: true });
  expect(await done('asset_library/upload', { ...file('a.png'), kind: 'product' })).toMatchObject({
    size: png.length,
  });
  expect(await done('pose_studio/library.upload', { ...file('a.png'), kind: 'customer' })).toMatchObject({
    mime: 'image/png',
  });

  const product = { id: 'p1', batch_id: 'b1', title: '杯子', raw: 'private' };
  writeFileSync(
    hotProductsLocalStorePath(host),
    JSON.stringify({ nextBatchId: 2, nextProductId: 2, batches: [], products: [product] }),
  );
  expect(await done('dou_shop_collector/status', {})).toEqual({ running: false, available: true });
  expect(await done('dou_shop_collector/products.list', { query: '杯' })).toMatchObject({ total: 1 });
  expect(await done('dou_shop_collector/products.get', { id: 'p1' })).toMatchObject({
    item: { title: '杯子' },
  });
  const exported = String(read(await done('dou_shop_collector/products.export', { directory_id })));
  expect([exported.includes('杯子'), exported.includes('private')]).toEqual([true, false]);

  const texts = await done('product_package/export', {
    directory_id,
    files: [{ relative_path: 'x/./..a\u202e.txt', content: '文案' }],
  });
  expect(texts.files[0]?.relative_path).toMatch(/\/x\/\.\.a_\.txt$/);
  expect(String(read(texts.files[0]))).toBe('文案');
  const media = await done('canvas/export', { directory_id, media: [{ url, relative_path: 'b.png' }] });
  expect(read(media.files[0]).equals(png)).toBe(true);
  for (const [feature, cols] of [
    ['buyer_show', 2],
    ['buyer_show_batch', 2],
    ['product_package', 2],
    ['batch', 3],
  ] as const) {
    const { files } = await done(`${feature}/grid_slice`, {
      directory_id,
      source_url: url,
      rows: cols,
      cols,
      tile_ratio: '1:1',
    });
    expect(files).toHaveLength(cols * cols);
    expect((await sharp(read(files.at(-1))).metadata()).width).toBe(600 / cols);
  }

  const clip = readFileSync(join(folder, "it's.mp4"));
  const source_url = await publish('clip.mp4', 'video/mp4', new Uint8Array(clip));
  expect(read(await done('watermark_remove/remove', { directory_id, source_url })).equals(clip)).toBe(true);
  const saved = await done('ai_director/export', {
    directory_id,
    project_name: '秋装',
    project: { shots: 2 },
  });
  expect(JSON.parse(String(read(saved.files[0])))).toMatchObject({ shots: 2, project_name: '秋装' });
  const merged = await done('ai_director/merge', {
    directory_id,
    videos: [file("it's.mp4"), file("it's.mp4")],
  });
  expect((await probeVideoFile(join(folder, merged.relative_path))).durationSeconds).toBeCloseTo(2, 0);
});

test('escapes from the grants are refused', async () => {
  const { host, root, folder, directory_id, foreignGrant, grant, run, publish } = await start();
  const outside = join(root, 'outside');
  mkdirSync(outside);
  writeFileSync(join(outside, 'a.png'), png);
  writeClip(join(outside, 'clip.ts'));
  symlinkSync(outside, join(folder, 'link'));
  symlinkSync(join(outside, 'a.png'), join(folder, 'link.png'));
  symlinkSync(join(outside, 'clip.ts'), join(folder, 'clip.ts'));
  writeFileSync(join(folder, 'clip.ts '), '');
  writeFileSync(join(folder, 'text.png'), 'not a picture');
  writeFileSync(
    join(folder, 'list.m3u8'),
    `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${join(outside, 'clip.ts')}\n#EXT-X-ENDLIST\n`,
  );
  const [unlisted, revoked, moved] = [
    await grant(join(root, 'a')),
    await grant(join(root, 'b')),
    await grant(join(root, 'c')),
  ];
  await host.call(channels.externalAgent.revokeDirectory, revoked);
  renameSync(join(root, 'c'), join(root, 'd'));
  symlinkSync(outside, join(root, 'c'));
  const url = await publish('a.png', 'image/png', png);

  const write = (relative_path: string, id = directory_id) =>
    ['product_package/export', { directory_id: id, files: [{ relative_path, content: '' }] }] as const;
  const upload = (relative_path: string) =>
    ['asset_library/upload', { directory_id, relative_path, kind: 'product' }] as const;
  const merge = (relative_path: string) =>
    ['ai_director/merge', { directory_id, videos: [{ directory_id, relative_path }] }] as const;
  const download = (address: string, ...names: string[]) =>
    [
      'canvas/export',
      { directory_id, media: names.map((relative_path) => ({ url: address, relative_path })) },
    ] as const;
  const cases: [readonly [string, object], string][] = [
    [write('../../outside/x.txt'), 'failed'],
    [write(join(outside, 'x.txt')), 'failed'],
    [write('C:x.txt'), 'failed'],
    [write('\\\\server\\share\\x.txt'), 'failed'],
    [write('x\ny.txt'), 'failed'],
    [write('x.txt', unlisted), 'unknown'],
    [write('x.txt', revoked), 'unknown'],
    [write('x.txt', foreignGrant), 'unknown'],
    [write('x.txt', moved), 'unknown'],
    [write('点我.bat'), 'failed'],
    [write('图片.desktop'), 'failed'],
    [download(url, '图片.png.exe'), 'failed'],
    [upload('link/a.png'), 'unknown'],
    [upload('link.png'), 'unknown'],
    [upload('text.png'), 'failed'],
    [merge('list.m3u8'), 'unknown'],
    [merge('clip.ts '), 'failed'],
    [download('https://127.0.0.1/a.png', 'a.png'), 'unknown'],
    [download(url, 'a.png', './a.png'), 'failed'],
    [['asset_library/import', { urls: [{ url, kind: 'image' }] }], 'unknown'],
    [['dou_shop_collector/status', { extra: 1 }], 'failed'],
    [['canvas/constructor', {}], 'failed'],
  ];
  for (const [[name, input], status] of cases) {
    const completion = await run(name, input, {
      directory_grant_ids: [directory_id, revoked, foreignGrant, moved],
    });
    expect(completion.status, `${name} ${JSON.stringify(input)}`).toBe(status);
  }
  expect(readdirSync(outside).sort()).toEqual(['a.png', 'clip.ts']);
  for (const name of ['a', 'b', 'd', 'foreign']) expect(readdirSync(join(root, name))).toEqual([]);
});

test("no folder that holds the client's own records is granted, and an older grant of one is void", async () => {
  const { host, root, grant } = await start();
  const { userData } = host;
  mkdirSync(join(userData, 'browser'));
  for (const folder of [userData, join(userData, 'browser'), root])
    await expect(grant(folder), folder).rejects.toThrow('客户端自己的数据');
  expect(host.desktop.dialogsShown.at(-1)).toMatchObject({ defaultPath: realpathSync(localAssetRoot(host)) });

  const same = async (text: string) => text;
  const open = (own: string) =>
    createExternalAgentStore(
      join(userData, 'agents'),
      { encode: same, decode: same },
      {
        userData: own,
        library: join(own, 'library'),
      },
    );
  const { id } = await open(join(root, 'foreign')).addDirectory('a', userData);
  const store = open(userData);
  await expect(store.resolve('a', [id], id, 'page-storage.journal')).rejects.toThrow(
    'INVALID_DIRECTORY_PATH',
  );
  await expect(store.authorizePath('a', [id], join(userData, 'b'))).rejects.toThrow('DIRECTORY_NOT_GRANTED');
  // Elsewhere a whole drive may hold none of them.
  await expect(store.addDirectory('a', parse(root).root)).rejects.toThrow('INVALID_DIRECTORY');
});

test('after the keyring was lost, folders can be granted anew', async () => {
  const { host, root, grant } = await start();
  const store = join(host.userData, 'external-agent');
  const lists = readdirSync(store, { recursive: true })
    .map(String)
    .filter((name) => name.endsWith('directories.json'));
  for (const list of lists) writeFileSync(join(store, list), 'written with another key');
  expect(await host.call(channels.externalAgent.directories)).toEqual([]);
  const id = await grant(join(root, 'new'));
  expect(await host.call(channels.externalAgent.directories)).toEqual([{ id, name: 'new' }]);
});

test('an upload whose reply is lost is sent once', async () => {
  const { folder, directory_id, control, run } = await start();
  writeFileSync(join(folder, 'a.png'), png);
  await control('POST', '/scenarios', { name: 'replyLost', match: { path: '/storage/' } });
  const { status } = await run('asset_library/upload', {
    directory_id,
    relative_path: 'a.png',
    kind: 'image',
  });
  expect(status).toBe('completed');
  const log = JSON.stringify(await control('GET', '/log'));
  expect(log).toContain('replyLost');
  expect(log.match(/"path":"\/storage\//g)).toHaveLength(1);
});

test('an upload of a file that changed meanwhile is not confirmed', async () => {
  const { host, folder, directory_id, control, run } = await start();
  const { publicOnly } = host.cloud.connections;
  const send = publicOnly.request.bind(publicOnly);
  vi.spyOn(publicOnly, 'request').mockImplementation(async (options: Parameters<typeof send>[0]) => {
    const reply = await send(options);
    writeFileSync(join(folder, 'a.png'), png.with(-1, 7));
    return reply;
  });
  writeFileSync(join(folder, 'a.png'), png);
  const input = { directory_id, relative_path: 'a.png', kind: 'image' };
  expect((await run('asset_library/upload', input)).status).toBe('unknown');
  expect(JSON.stringify(await control('GET', '/log'))).not.toContain('/upload/complete');
});

test.each(['http://service.test', 'https://user:secret@service.test', ''])(
  'the login is not sent to "%s"',
  (cloudApiBaseUrl) => {
    expect(() => agentServiceOrigin({ cloudApiBaseUrl })).toThrow('INVALID_AGENT_SERVICE');
  },
);

// Wine makes no symbolic links.
test.skipIf(process.env.WINEPREFIX)('a link in place of a file is neither uploaded nor listed', async () => {
  const folder = realpathSync(testHost().userData);
  const [path, secret] = [join(folder, 'a.png'), join(folder, 'secret.png')];
  const refusal = new Error('refused');
  writeFileSync(path, png);
  await withUnlinkedFile(path, refusal, async ({ isUnchanged }) => {
    expect(await isUnchanged()).toBe(true);
    renameSync(path, secret);
    symlinkSync(secret, path);
    expect(await isUnchanged()).toBe(false);
  });
  await expect(withUnlinkedFile(path, refusal, async () => {})).rejects.toBe(refusal);
  const locate = authorizeByFolder(async () => ({ directory_id: 'd', relative_path: 'x' }));
  expect(await locate(secret)).toEqual({ directory_id: 'd', relative_path: 'x/secret.png' });
  await expect(locate(path)).rejects.toThrow('SYMLINK_NOT_ALLOWED');
});

test('an expired lease and an unreadable journal block only their own run', async () => {
  const { host, folder, directory_id, offer, inspect, run } = await start();
  const input = { directory_id, files: [{ relative_path: 'a.csv', content: '' }] };
  const expired = await offer('product_package/export', input, { lease_seconds: -600 });
  await vi.waitUntil(async () => (await inspect(expired)).claims, 60_000);
  const store = join(host.userData, 'external-agent');
  const journal = join(
    store,
    String(readdirSync(store, { recursive: true }).find((name) => name.includes(expired))),
  );
  expect(readFileSync(journal, 'utf8')).not.toContain('claiming');
  writeFileSync(journal, 'damaged');
  expect((await run('product_package/export', input)).status).toBe('completed');
  expect(await inspect(expired)).toEqual({ claims: 1, completion: null });
  expect(existsSync(join(folder, `agent-${expired}`))).toBe(false);
});

test('the channels serve only the signed-in main document', async () => {
  const { host, root, grant } = await start();
  const { directories, selectDirectory } = channels.externalAgent;
  expect(await host.call(directories)).toEqual([{ id: await grant(join(root, 'granted')), name: 'granted' }]);
  await expect(host.callFromFrame(directories)).rejects.toThrow('请先登录当前设备');
  const startAgain = () => host.call(channels.externalAgent.start, 'another-device');
  expect(await Promise.all([startAgain(), startAgain()])).toEqual([{ ok: true }, { ok: true }]);
  const choosing = host.call(selectDirectory);
  host.navigate('elsewhere');
  await expect(choosing).rejects.toThrow('登录状态已变化');
});

test.each([
  ['a host that is not listed', { allowedUploadHosts: ['other.test'] }],
  ['a private address', { uploadUrl: 'https://10.0.0.5/k', allowedUploadHosts: ['10.0.0.5'] }],
  ['another port', { uploadUrl: 'https://store.test:8443/k' }],
  ['another object', { objectKey: 'other' }],
  ['a foreign header', { headers: { 'content-type': 'image/png', cookie: 'a' } }],
])('an upload target with %s is refused', (_name, change) => {
  const intent = {
    intent_id: 'i',
    uploadUrl: 'https://store.test/k',
    objectKey: 'k',
    expiresIn: 60,
    allowedUploadHosts: ['store.test'],
    headers: { 'Content-Type': 'image/png' },
  };
  const validate = (reply: object) =>
    validateExternalUploadTarget(reply, 'image/png', { storageDomain: '', developmentHost: 'store.test' });
  expect(validate(intent).intent_id).toBe('i');
  expect(() => validate({ ...intent, ...change })).toThrow('上传信息不正确');
});
