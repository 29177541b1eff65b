/*
 * Runs the asset channels through a test host whose library lies in its user-data folder, and
 * checks both the replies and the files on disk. The steps of a test build on each other: an
 * import, a deletion or a rewritten index sets up what the next call sees. Some tests write the
 * index file themselves, to stand for damage, for ids of another form or for a large library.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type {
  LocalAssetFilter,
  LocalAssetImportRequest,
  LocalAssetPageRecord,
} from '../../contracts/bridge/assetChannels';
import { channels } from '../../contracts/bridge/channels';
import { testHost } from '../bridge/testing/testHost';
import { testService } from '../cloud/testing/testService';
import { localPreviewPath, localPreviewUrl } from '../results/assetSource';
import { registerAssetChannels } from './registerAssetChannels';

/**
 * `latin1` turns each character into one byte; in UTF-8, `\x89` would become two and break the
 * signature.
 */
const png = Buffer.from('\x89PNG\r\n\x1a\n and the rest\0\0\0\0IEND', 'latin1');
/**
 * A complete `ftyp` box: its first four bytes give the length, 0x18, which is the 24 bytes of this
 * buffer.
 */
const mp4 = Buffer.from('\0\0\0\x18ftypisom\0\0\0\0isommp42', 'latin1');

/**
 * The picked file has a space, Chinese characters and an upper-case extension in its name, to
 * cover naming along the way.
 */
function library(options?: Parameters<typeof testHost>[0]) {
  const host = testHost(options);
  registerAssetChannels(host);
  const root = join(host.userData, 'orvanta', 'assets');
  const picked = join(host.userData, '杯 子.PNG');
  writeFileSync(picked, png);
  const load = (request?: LocalAssetImportRequest) => host.call(channels.importLocalAssets, request);
  // Throws the gathered messages when nothing was imported, so a failed setup step shows its
  // cause.
  const one = async (request: LocalAssetImportRequest): Promise<LocalAssetPageRecord> => {
    const { items, errors } = await load(request);
    if (!items[0]) throw new Error(errors.join());
    return items[0];
  };
  return { host, root, picked, load, one, list: () => host.call(channels.listLocalAssets) };
}

it('identical content is stored once, whatever its name, and keeps its id', async () => {
  const { host, root, picked, one, list } = library();
  // The time is in seconds: 1,700,000,000.7658 s are 1,700,000,000,765.8 ms, which the import
  // rounds down to end in 765.
  utimesSync(picked, 1, 1_700_000_000.7658);
  const first = await one({ paths: [picked], type: 'image_sku', tags: [' 杯 ', ''] });
  const digest = first.hash.slice(0, 12);
  expect(first).toMatchObject({
    ...{ type: 'image_sku', kind: 'image', name: '杯 子', originalFileName: '杯 子.PNG', tags: ['杯'] },
    ...{ source: 'imported', mimeType: 'image/png', size: png.length, usageCount: 1, favorite: false },
    lastModified: 1_700_000_000_765,
    filePath: join(root, 'SKU图', `杯 子_${digest}.png`),
  });
  expect(existsSync(join(root, '缩略图'))).toBe(true);
  expect(localPreviewPath(first.thumbnailUrl)).toBe(first.filePath);
  // Another name and another type, but equal bytes: the first record is kept with its type, and
  // only its use is counted.
  const again = await one({ files: [{ name: 'x.jpg', bytes: png }], type: 'image_scene' });
  expect(again).toMatchObject({ id: first.id, type: 'image_sku', usageCount: 2 });
  expect((await list()).items).toHaveLength(1);

  // Importing again restores a deleted copy.
  rmSync(first.filePath);
  // No type is given, yet the copy returns to the same path, because the record's type picks the
  // folder.
  await one({ paths: [picked] });
  expect(readFileSync(first.filePath)).toEqual(png);
  await host.call(channels.deleteLocalAsset, first.id);
  // The id is derived from the hash, so it comes out the same without being remembered.
  expect((await one({ paths: [picked] })).id).toBe(first.id);

  // Earlier versions ended each id at random.
  const id = `${first.id}_0af3b9`;
  writeFileSync(join(root, 'asset-index.json'), JSON.stringify([{ ...first, id }]));
  // The second underscore keeps this id from matching the pattern of derived ones, so the deletion
  // notes it in `deleted-ids.json`, where the next import finds it by its prefix.
  await host.call(channels.deleteLocalAsset, id);
  expect((await one({ paths: [picked] })).id).toBe(id);
});

it('an index that can not be read is never taken for an empty one, nor a new one for complete', async () => {
  const { root, picked, load, one, list } = library();
  await one({ paths: [picked] });
  const index = join(root, 'asset-index.json');
  // 99 characters end within the first record, so the text no longer parses.
  const damaged = readFileSync(index, 'utf8').slice(0, 99);
  writeFileSync(index, damaged);
  const error = expect.stringContaining(root);
  expect(await list()).toMatchObject({ ok: false, items: [], error });
  // Listing must leave the damaged file as it is; only a change may put a new one in its place.
  expect(readFileSync(index, 'utf8')).toBe(damaged);
  const { id } = await one({ files: [{ name: 'b.txt', bytes: Buffer.from('二') }] });
  // The list works again, but still carries the message, since the new index lacks the earlier
  // picture.
  expect(await list()).toMatchObject({ ok: true, items: [{ id }], error });
  const kept = readdirSync(root).find((name) => name.startsWith('asset-index-damaged-')) ?? '';
  expect(readFileSync(join(root, kept), 'utf8')).toBe(damaged);

  rmSync(index);
  // A folder in the file's place fails with a system code instead of unparsable text, so the
  // import has to fail rather than begin a new index.
  mkdirSync(index);
  expect(await load({ paths: [picked] })).toMatchObject({
    ok: false,
    errors: [expect.stringContaining('EISDIR')],
  });
});

it('changes, reads, finds and deletes', async () => {
  const { host, root, one } = library();
  const add = (name: string) => one({ files: [{ name, bytes: Buffer.from(name) }] });
  // Without an extension, so that reading it back has to take `.png` from the bytes.
  const unnamed = join(host.userData, '图');
  writeFileSync(unnamed, png);
  const picture = await one({ paths: [unnamed], type: 'image_model' });
  const [voice, text] = [await add('声.mp3'), await add('词.txt')];
  // Number 0 becomes a blank tag, which is dropped. Of the remaining 24, the first 20 are kept:
  // `1` to `20`.
  const tags = Array.from({ length: 25 }, (_, number) => `${number || ' '}`);
  const changes = {
    name: ` ${'名'.repeat(90)} `,
    type: 'unknown',
    tags,
    favorite: true,
    metadata: { taskId: 't' },
  };
  const { item } = await host.call(channels.updateLocalAsset, { id: text.id, ...changes });
  // The 90 characters left after trimming are cut to 80, and the unknown type leaves `script_text`
  // in place.
  expect(item).toMatchObject({
    name: '名'.repeat(80),
    type: 'script_text',
    favorite: true,
    metadata: { taskId: 't' },
  });
  expect(item?.tags).toEqual(tags.slice(1, 21));
  expect(await host.call(channels.updateLocalAsset, { id: 'x' })).toEqual({ ok: false, error: '资产不存在' });

  const found = async (filter: object) =>
    (await host.call(channels.listLocalAssets, filter)).items.map(({ id }) => id);
  // The asset changed last comes first.
  expect((await found({}))[0]).toBe(text.id);
  expect(await found({ query: ' MP3' })).toEqual([voice.id]);
  expect(await found({ kind: 'image' })).toEqual([picture.id]);
  expect(await found({ types: ['audio_voice', 'unknown'] })).toEqual([voice.id]);
  expect(await found({ favoriteOnly: true })).toEqual([text.id]);

  const file = await host.call(channels.readLocalAssetFile, picture.id);
  expect(file).toMatchObject({ ok: true, name: '图.png', bytes: png });
  // The use count is written in the background; the next change waits for it.
  await host.call(channels.deleteLocalAsset, 'nothing');
  // One use from the import and one from the read.
  expect((await host.call(channels.listLocalAssets, { kind: 'image' })).items[0]?.usageCount).toBe(2);

  // An index from elsewhere may name any file of the user.
  const own = join(host.userData, 'own.txt');
  writeFileSync(own, 'x');
  const index = join(root, 'asset-index.json');
  // Both paths are replaced in their JSON form, because backslashes in a path are escaped in the
  // file.
  writeFileSync(
    index,
    readFileSync(index, 'utf8').replace(JSON.stringify(text.filePath), JSON.stringify(own)),
  );
  for (const { id } of [voice, text]) {
    expect(await host.call(channels.deleteLocalAsset, id)).toEqual({ ok: true, deleted: true });
    expect(await host.call(channels.deleteLocalAsset, id)).toEqual({ ok: true, deleted: false });
  }
  // The file outside the library stays, and so does the text's copy, which its record no longer
  // names. Only the voice's copy is removed.
  expect([own, text.filePath, voice.filePath].map((path) => existsSync(path))).toEqual([true, true, false]);
  expect(await found({})).toEqual([picture.id]);
});

it('asks for files when it is given none', async () => {
  const { host, picked, load } = library();
  // No answer is prepared, so the dialog counts as canceled.
  expect(await load()).toMatchObject({ ok: false, canceled: true });
  host.desktop.answers.open.push([picked, host.userData]);
  // The folder among the picks gives one error, and the picture is still imported.
  expect(await load({})).toMatchObject({ ok: true, canceled: false, errors: ['只能导入文件'] });
  expect(host.desktop.dialogsShown).toHaveLength(2);
  expect(await load({ files: [] })).toMatchObject({ ok: false, canceled: false, errors: [] });
  // Still two dialogs: the empty list didn't open a third.
  expect(host.desktop.dialogsShown).toHaveLength(2);
});

it('public media must match the requested and the declared type', async () => {
  // The generic type of `/a` contradicts nothing, `/b` declares a JPEG but sends a PNG, and `/v`
  // declares a video type that is accepted for MP4 bytes.
  const replies: Record<string, [string, Buffer]> = {
    '/a': ['application/octet-stream', png],
    '/b': ['image/jpg', png],
    '/v': ['video/x-m4v', mp4],
  };
  const developmentService = await testService(({ url = '' }, response) => {
    // Any other path gets an empty body with status 200, which must be reported as an incomplete
    // download.
    const [type, body] = replies[url] ?? ['', Buffer.alloc(0)];
    response.writeHead(200, { 'content-type': type }).end(body);
  });
  const { host, load, picked } = library({ developmentService });
  const notes = join(host.userData, 'notes.txt');
  writeFileSync(notes, 'secret');
  const web = (path: string) => `https://${developmentService.name}${path}`;
  const read = async (path: string, kind: 'image' | 'video', name?: string) => {
    const reply = await host.call(channels.readPublicMediaFile, { url: web(path), kind, name });
    return reply.ok ? [reply.name, reply.mimeType, reply.bytes.length] : reply.error;
  };
  // Only the last extension gives way to the detected one; `.final` stays part of the name.
  expect(await read('/a', 'image', '海报.final.jpg')).toEqual(['海报.final.png', 'image/png', png.length]);
  expect(await read('/v', 'video')).toEqual(['画布素材.mp4', 'video/mp4', mp4.length]);
  expect(await read('/b', 'image')).toBe('媒体响应类型与文件签名不匹配');
  expect(await read('/v', 'image')).toBe('媒体文件签名与所选类型不匹配');
  expect(await read('/a', 'video')).toBe('媒体文件签名与所选类型不匹配');
  expect(await read('/gone', 'image')).toBe('下载的文件不完整，请稍后重试');

  const urls = [
    { url: web('/v'), kind: 'video' as const },
    { url: web('/b'), kind: 'image' as const },
  ];
  const result = await load({ urls, type: 'image_sku' });
  expect(result).toMatchObject({ ok: true, errors: ['媒体响应类型与文件签名不匹配'] });
  // The requested `image_sku` has no effect: type and source come from the media defaults.
  expect(result.items).toMatchObject([{ type: 'video_reference', source: 'generated' }]);
  expect(await host.callFromFrame(channels.importLocalAssets, { urls })).toMatchObject({
    ...{ ok: false, errors: ['媒体导入来源不受信任'] },
  });
  const stranger = await host.callFromFrame(channels.readPublicMediaFile, { url: web('/a'), kind: 'image' });
  expect(stranger.error).toBe('媒体读取来源不受信任');
  const saved = (path: string) =>
    host.call(channels.readSavedMediaFile, { url: localPreviewUrl(path), kind: 'image', name: '海报' });
  expect(await saved(picked)).toMatchObject({ ok: true, name: '海报.png', mimeType: 'image/png' });
  // A text file in the same folder must not be handed out as a picture.
  expect(await saved(notes)).toMatchObject({ ok: false, error: '媒体文件签名与所选类型不匹配' });
});

it('a large library is listed in pages, and written back in the same format', async () => {
  const { host, root, picked, one } = library();
  const first = await one({ paths: [picked] });
  const path = join(root, 'asset-index.json');
  // Each entry is a millisecond older than the one before, so the listing order is that of the
  // numbers.
  const index = Array.from({ length: 450 }, (_, n) => ({
    ...first,
    id: `a${n}`,
    name: `Mug ${n}`,
    source: n % 2 ? 'generated' : 'imported',
    mimeType: n === 7 ? 'video/mp4' : 'image/png',
    metadata: { taskId: `Task_${n}` },
    updatedAt: new Date(2e12 - n).toISOString(),
  }));
  // Written without indentation, so the last check shows that a change writes the file anew with
  // two spaces.
  writeFileSync(path, JSON.stringify(index));
  const listed = async (filter: LocalAssetFilter) => {
    const { items, total } = await host.call(channels.listLocalAssets, filter);
    return `${items.map(({ id }) => id)} of ${total}`;
  };
  expect(await listed({ limit: 2, offset: 1 })).toBe('a1,a2 of 450');
  expect(await listed({ limit: 2, offset: 449 })).toBe('a449 of 450');
  // `task_44` is found in 44 and in 440 to 449; the odd ones are generated, which leaves 441, 443,
  // 445, 447 and 449.
  expect(await listed({ limit: 2, search: ' TASK_44', source: 'generated' })).toBe('a441,a443 of 5');
  expect(await listed({ accept: 'video/*' })).toBe('a7 of 1');
  // The end of one asset's text and the start of the next one's.
  expect(await listed({ search: 'importedmug' })).toBe(' of 0');
  expect(await listed({ named: 'MUG 449' })).toBe('a449 of 1');
  // `imported` is the source of 225 entries, but `named` looks at names alone.
  expect(await listed({ named: 'imported' })).toBe(' of 0');
  // The answer follows the listing's order, not that of the ids, and leaves out unknown ones.
  expect(await listed({ ids: ['a9', 'gone', 'a3'] })).toBe('a3,a9 of 2');

  await host.call(channels.deleteLocalAsset, 'a0');
  expect(await listed({ limit: 1 })).toBe('a1 of 449');
  expect(readFileSync(path, 'utf8')).toBe(JSON.stringify(index.slice(1), null, 2));
});
