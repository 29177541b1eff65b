/*
 * Saves results through the registered channels of a test host and checks the files, names,
 * receipts and error entries that come back. `node:fs/promises` is replaced by a thin layer over
 * the real one, so that a test can refuse hard links or syncs, or step in just before a file is
 * created. The tests steer it through the shared `disk` object, which is reset before each test.
 * Test setup and checks use the synchronous `node:fs`, which this layer doesn't touch.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import type * as files from 'node:fs/promises';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import type { SaveGeneratedImagesRequest } from '../../contracts/bridge/resultChannels';
import { testHost } from '../bridge/testing/testHost';
import { testService } from '../cloud/testing/testService';
import { localPreviewUrl } from './assetSource';
import { registerResultChannels } from './registerResultChannels';
import { makeTemporaryFolder, removeAbandonedFolders } from './temporaryFolders';

/**
 * Vitest moves `vi.mock` above the imports, so the state that its factory uses must be hoisted as
 * well. An empty refusal lets the real call through; any other text becomes the error's code.
 */
const disk = vi.hoisted(() => ({
  linkRefusal: '',
  syncRefusal: '',
  /** Syncs and links, in their order. */
  steps: [] as string[],
  // Runs before a file is opened for writing. It can create a rival file or throw.
  beforeCreate: (_path: string) => {},
}));
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof files>();
  // The attempt is recorded before a refusal, so `steps` also shows links that failed.
  const link: typeof real.link = async (from, to) => {
    disk.steps.push(`link ${from}`);
    if (disk.linkRefusal) throw Object.assign(new Error('no links here'), { code: disk.linkRefusal });
    return real.link(from, to);
  };
  const open: typeof real.open = async (path, flags, mode) => {
    // Covers `w` and the exclusive `wx`; opening for reading doesn't call the hook.
    if (String(flags).startsWith('w')) disk.beforeCreate(String(path));
    const file = await real.open(path, flags, mode);
    // Bound before the handle's own `sync` is replaced below; otherwise the replacement would call
    // itself.
    const sync = file.sync.bind(file);
    return Object.assign(file, {
      async sync() {
        if (disk.syncRefusal) throw Object.assign(new Error('no sync here'), { code: disk.syncRefusal });
        await sync();
        // Recorded after the real sync has finished, so a step proves that the content was
        // flushed.
        disk.steps.push(`sync ${path}`);
      },
    });
  };
  return { ...real, link, open };
});
// `void` discards the object that `Object.assign` returns, since Vitest would take a returned
// function as cleanup and the hook has nothing to hand over.
beforeEach(
  () => void Object.assign(disk, { linkRefusal: '', syncRefusal: '', steps: [], beforeCreate() {} }),
);

/**
 * These begin with real signatures but hold filler text, so they serve to recognise a format and
 * not to decode a picture.
 */
const png = Buffer.from('\x89PNG\r\n\x1a\n and the rest\0\0\0\0IEND', 'latin1');
const jpeg = Buffer.from('\xff\xd8\xff\xda and the rest\xff\xd9', 'latin1');
const webp = Buffer.from('RIFF\x10\0\0\0WEBP and the rest', 'latin1');
const inline = (type: string, bytes: Buffer) => `data:${type};base64,${bytes.toString('base64')}`;

/**
 * Each call gets its own host. A request may override `outputDir`, since it is spread after the
 * default.
 */
function start(options?: Parameters<typeof testHost>[0]) {
  const host = testHost(options);
  registerResultChannels(host);
  const outputDir = join(host.userData, '成品');
  const save = (request: SaveGeneratedImagesRequest) =>
    host.call(channels.saveGeneratedImages, { outputDir, ...request });
  return { host, outputDir, save };
}

// An empty code leaves hard links working. The two others force the way that reserves a name and
// then renames the file over it.
it.each(['', 'EPERM', 'UNKNOWN'])(
  'saving twice overwrites nothing (hard links refused with "%s")',
  async (linkRefusal) => {
    disk.linkRefusal = linkRefusal;
    const { outputDir, save } = start();
    // All three are declared as PNG, and the declared type decides the extension, so the names
    // differ only in their numbers.
    const images = [png, jpeg, webp].map((bytes) => inline('image/png', bytes));
    await save({ images, imageNumbers: [1, 2, 3] });
    // The reversed order gives numbers 1 and 3 other content than before, so an overwritten file
    // would show in the comparison below.
    const again = await save({ images: images.toReversed(), imageNumbers: [1, 2, 3] });
    expect(again).toMatchObject({ savedCount: 3, expectedCount: 3, failures: [] });
    expect(again.savedPaths.map((path) => basename(path))).toEqual(['1_1.png', '2_1.png', '3_1.png']);
    const found = readdirSync(outputDir).map((name) => [name, readFileSync(join(outputDir, name))]);
    expect(Object.fromEntries(found)).toEqual({
      ...{ '1.png': png, '2.png': jpeg, '3.png': webp },
      ...{ '1_1.png': webp, '2_1.png': jpeg, '3_1.png': png },
    });
  },
);

it.each(['', 'EPERM'])('a keyed result is saved once (hard links refused with "%s")', async (linkRefusal) => {
  disk.linkRefusal = linkRefusal;
  const { outputDir, save } = start();
  const images = Array<string>(3).fill(inline('', png));
  const request = { images, imageNumbers: [1, 2, 3], resultKeys: ['a', 'b', 'c'] };
  // Both saves run at once with the same keys but other numbers. The second must answer the paths
  // of the first instead of writing 4, 5 and 6.
  const [first, second] = await Promise.all([save(request), save({ ...request, imageNumbers: [4, 5, 6] })]);
  expect(second.savedPaths).toEqual(first.savedPaths);
  expect(readdirSync(outputDir)).toHaveLength(3);

  // A kill between receipt and link leaves the same: no file, or later another one under that name.
  const [kept, removed = '', replaced = ''] = first.savedPaths;
  // The first key keeps its file, the second loses it, and the third finds foreign content under
  // its name. Only the last two may be saved anew, as 8 and 9.
  rmSync(removed);
  writeFileSync(replaced, 'of the user');
  const again = await save({ ...request, imageNumbers: [7, 8, 9] });
  expect(again.savedPaths).toEqual([kept, join(outputDir, '8.png'), join(outputDir, '9.png')]);

  // Four files exist by now: the kept one, the user's and two new ones. `saveAgain` adds three
  // copies despite the known keys, which makes seven, and later saves answer these copies.
  const copies = await save({ ...request, saveAgain: true });
  expect(readdirSync(outputDir)).toHaveLength(7);
  expect((await save(request)).savedPaths).toEqual(copies.savedPaths);

  // The same keys in another folder are saved again, so a key counts per folder.
  await save({ ...request, subDirs: ['别处'] });
  expect(readdirSync(join(outputDir, '别处'))).toHaveLength(3);
});

// A card refers to its picture by path. If another result took the freed name, the card of the
// moved one would show the wrong picture.
it('a moved file leaves its name to no other picture, which its card would show', async () => {
  const { outputDir, save } = start();
  const request = { images: [inline('', png)], imageBaseNames: ['裙_01'] };
  const saveFor = async (key: string) =>
    basename((await save({ ...request, resultKeys: [key] })).savedPaths[0] ?? '');
  await saveFor('a');
  rmSync(join(outputDir, '裙_01.png'));
  // `b` asks for the same free name but has to move on to `_1`, because the name still belongs to
  // `a`, which gets it back afterwards.
  expect([await saveFor('b'), await saveFor('a')]).toEqual(['裙_01_1.png', '裙_01.png']);

  // Saved at the same time, they have asked for the same names.
  const keys = ['c', 'd', 'e'];
  // Three keys compete for one base name. After their files are deleted, each key must return to
  // the name it won, even when asked in reverse order.
  const three = { images: keys.map(() => inline('', png)), imageBaseNames: keys.map(() => '衣') };
  const { savedPaths } = await save({ ...three, resultKeys: keys });
  for (const path of savedPaths) rmSync(path);
  for (const key of keys.toReversed()) {
    const again = await save({ images: [inline('', png)], imageBaseNames: ['衣'], resultKeys: [key] });
    expect(again.savedPaths).toEqual([savedPaths[keys.indexOf(key)]]);
  }
});

it('a result is saved once also when its receipt cannot be written', async () => {
  const { host, outputDir, save } = start();
  // A file where the receipts folder should be makes writing a receipt fail, so the second save
  // has to recognise the result without one on disk.
  writeFileSync(join(host.userData, 'save-receipts'), 'not a folder');
  const request = { images: [inline('', png)], resultKeys: ['a'] };
  await save(request);
  await save(request);
  expect(readdirSync(outputDir)).toHaveLength(1);
});

it('a file is on the disk before its name appears', async () => {
  await start().save({ images: [inline('', png)], imageNumbers: [1] });
  // Only the first two steps matter here: the content is flushed under its temporary name, and
  // then the final name is linked to it.
  expect(disk.steps.slice(0, 2)).toEqual([
    expect.stringMatching(/^sync .*1\.part$/),
    expect.stringMatching(/^link /),
  ]);
});

// EISDIR from a sync is tolerated and the result is saved, while EIO counts as a real failure of
// the drive.
it.each([
  ['EISDIR', 1],
  ['EIO', 0],
])('when the drive answers a sync with %s, %i result is saved', async (syncRefusal, savedCount) => {
  disk.syncRefusal = syncRefusal;
  expect(await start().save({ images: [inline('', png)] })).toMatchObject({ savedCount });
});

it('without hard links, a file that appears at the last moment is not replaced', async () => {
  const { outputDir, save } = start();
  const taken = join(outputDir, '1.png');
  disk.linkRefusal = 'EPERM';
  // The rival file appears after the checks for a free name, just as the name is being reserved.
  // The exclusive open then fails with EEXIST, and the save goes on to `1_1.png`.
  disk.beforeCreate = (path) => path === taken && writeFileSync(taken, 'of the user');
  const { savedPaths } = await save({ images: [inline('', png)], imageNumbers: [1] });
  expect([savedPaths, readFileSync(taken, 'utf8')]).toEqual([[join(outputDir, '1_1.png')], 'of the user']);
});

// A tilde is an ordinary name here, `.` is dropped, `..` becomes `__`, and a backslash divides
// folders like a slash.
it.each([
  ['pics', ['pics']],
  ['~/pics', ['~', 'pics']],
  ['./../a\\b', ['__', 'a', 'b']],
])('the relative folder %s is under the default root, for results and packages', async (outputDir, parts) => {
  const { host, save } = start();
  const folder = join(host.desktop.folders.path('pictures'), 'Orvanta', ...parts);
  const { savedPaths } = await save({ images: [inline('', png)], imageNumbers: [1], outputDir });
  const files = [{ relativePath: 'a.txt', content: '' }];
  const { written } = await host.call(channels.productPackageWriteFiles, { outputDir, files });
  const made = await host.call(channels.productPackagePrepareDirectory, {
    parentDir: outputDir,
    folderName: 'b',
  });
  expect([...savedPaths, ...written, made.outputDir]).toEqual(
    ['1.png', 'a.txt', 'b'].map((name) => join(folder, name)),
  );
});

/**
 * Matches a generated name: the base, 17 digits, six hexadecimal digits and the two-digit
 * position, such as `01`.
 */
const stamped = (name: string, number: string) =>
  expect.stringMatching(new RegExp(`^${name}_\\d{17}_[0-9a-f]{6}_${number}\\.png$`));

// Base names come first, but only if none is blank. Otherwise the numbers are used if there is one
// per image, all positive and without repeats. Failing that, as with `[1, 1]`, `[0, 1]` or a
// single number for two images, names are generated from `baseName` or `result`.
it.each([
  [{}, [stamped('result', '01'), stamped('result', '02')]],
  [{ baseName: '主图/一' }, [stamped('主图_一', '01'), stamped('主图_一', '02')]],
  [{ imageNumbers: [7, 3] }, ['7.png', '3.png']],
  [{ imageNumbers: [1, 1] }, [stamped('result', '01'), stamped('result', '02')]],
  [{ imageNumbers: [0, 1] }, [stamped('result', '01'), stamped('result', '02')]],
  [{ imageNumbers: [1] }, [stamped('result', '01'), stamped('result', '02')]],
  [{ imageBaseNames: [' 外套 ', '..'], imageNumbers: [1, 2] }, ['外套.png', '__.png']],
  [{ imageBaseNames: ['外套', ' '], imageNumbers: [1, 2] }, ['1.png', '2.png']],
  [{ baseName: '名'.repeat(80) }, [stamped('名+', '01'), stamped('名+', '02')]],
])('names of %j', async (naming, names) => {
  const { outputDir, save } = start();
  const { savedPaths } = await save({
    images: [inline('', png), inline('', png)],
    subDirs: ['..', '', '套图'],
    ...naming,
  });
  expect(savedPaths.map((path) => basename(path))).toEqual(names);
  // Of the three subfolders, `..` becomes the harmless name `__` and the empty one is skipped, so
  // both files land two levels down.
  expect(readdirSync(join(outputDir, '__', '套图'))).toHaveLength(2);
});

it('accepts every result form, and reports invalid ones', async () => {
  const developmentService = await testService((request, response) => {
    // Closing the connection without an answer must be reported as `unreachable`, unlike the 404
    // below, which is an answer.
    if (request.url === '/hangs-up') return void request.socket.destroy();
    // Maps an address to its content type and body. An address that isn't listed, such as `/gone`,
    // has neither and gets 404, while `/empty.png` still answers 200 because it has a type.
    const [type = '', body = ''] =
      {
        '/declared': ['image/webp', png],
        '/told-by-bytes': ['application/octet-stream', jpeg],
        '/named.JPEG?v=1': ['application/octet-stream', '\0unknown content'],
        '/unknown': ['', '\0unknown content'],
        '/sign-in.png': ['text/html; charset=utf-8', '<html>'],
        '/empty.png': ['image/png', ''],
      }[request.url ?? ''] ?? [];
    response.writeHead(body || type ? 200 : 404, type ? { 'content-type': String(type) } : {}).end(body);
  });
  const { host, save } = start({ developmentService });
  const web = (path: string) => `https://${developmentService.name}${path}`;
  const local = join(host.userData, '无扩展名');
  writeFileSync(local, png);
  // The source is read-only, so the check at the end can tell whether its permissions were carried
  // over to the copy.
  chmodSync(local, 0o400);
  mkdirSync(join(host.userData, 'empty'));
  writeFileSync(join(host.userData, 'empty', 'x.png'), '');

  const read = '资源读取失败或格式不支持';
  const download = '资源下载失败，可重新保存';
  // Pairs an image with its expected outcome: the extension if it is saved, otherwise the reason,
  // the error code and the stage.
  const table: [string, string][] = [
    [inline('image/png', jpeg), 'png'],
    [inline('image/x-unknown', webp), 'webp'],
    [localPreviewUrl(local), 'png'],
    [pathToFileURL(local).href, 'png'],
    [web('/declared'), 'webp'],
    [web('/told-by-bytes'), 'jpg'],
    [web('/named.JPEG?v=1'), 'jpeg'],
    [web('/unknown'), 'bin'],
    ['/pictures/x.png', `${read} unsupported_asset read`],
    ['blob:x', `${read} unsupported_asset read`],
    [inline('image/png', Buffer.alloc(0)), `${read} read_failed read`],
    [localPreviewUrl('/nowhere/x.png'), `${read} ENOENT read`],
    [localPreviewUrl(join(host.userData, 'empty', 'x.png')), `${read} read_failed read`],
    [web('/gone'), `${download} download_failed download`],
    [web('/sign-in.png'), `${download} download_failed download`],
    [web('/empty.png'), `${download} download_failed download`],
    ['http://127.0.0.1:9/x.png', `${download} unreachable download`],
    ['http://localhost:9/x.png', `${download} unreachable download`],
    [web('/hangs-up'), `${download} unreachable download`],
  ];
  const { results, savedCount, failures } = await save({ images: table.map(([image]) => image) });
  expect(
    results.map(({ path, error, errorCode, stage }) =>
      path ? path.replace(/.*\./, '') : `${error.replace(/^第 \d+ 个结果：/, '')} ${errorCode} ${stage}`,
    ),
  ).toEqual(table.map(([, outcome]) => outcome));
  // The first eight rows are saved and the other eleven fail without stopping them. The first
  // failure has index 8, which the user reads as result 9.
  expect([savedCount, failures.length]).toEqual([8, 11]);
  expect(failures[0]).toBe(`第 9 个结果：${read}`);
  // A copy with the original's permissions could not be removed.
  expect(statSync(results[2]?.path ?? '').mode & 0o200).toBe(0o200);
});

// The first two codes have a reason of their own, and EMFILE gets the general one for writing. All
// must win over the timeout that the moved clock suggests.
it.each([
  ['ENOSPC', '磁盘空间不足'],
  ['ENOENT', '无法创建保存目录'],
  ['EMFILE', '本地文件写入失败'],
])('a download whose file fails with %s blames the disk, however slowly', async (code, reason) => {
  const developmentService = await testService((_request, response) => response.end(png));
  const { save } = start({ developmentService });
  const started = Date.now();
  // Moves the clock ten minutes on and then fails the file. `clock` may be declared further down,
  // because the hook first runs during the save.
  disk.beforeCreate = () => {
    clock.mockReturnValue(started + 10 * 60_000);
    throw Object.assign(new Error('no file'), { code });
  };
  const clock = vi.spyOn(Date, 'now');
  // Without this, later tests would go on with the moved clock.
  onTestFinished(() => clock.mockRestore());
  const { failures } = await save({ images: [`https://${developmentService.name}/1.png`] });
  expect(failures).toEqual([`第 1 个结果：${reason}`]);
});

it('a folder that can not be made fails every result, an empty list none', async () => {
  const { host, outputDir, save } = start();
  expect(await save({ images: [] })).toMatchObject({ savedPaths: [], savedCount: 0, expectedCount: 0 });
  // Even an empty request creates the output folder.
  expect(existsSync(outputDir)).toBe(true);
  writeFileSync(join(host.userData, 'file'), '');
  // No folder can be made below a plain file. The second image is invalid as well, yet it must
  // report the folder, which fails before any image is looked at.
  const reply = await save({
    images: [inline('', png), 'x'],
    outputDir: join(host.userData, 'file', 'below'),
  });
  expect(reply.results.map(({ error }) => error)).toEqual([
    '第 1 个结果：无法创建保存目录',
    '第 2 个结果：无法创建保存目录',
  ]);
  // Both saves leave one JSON line in the log, in the order of the calls.
  const lines = readFileSync(join(host.userData, 'api_debug_2_0_1.log'), 'utf8').trim().split('\n');
  expect(lines.map((line) => JSON.parse(line).statusText)).toEqual(['OK', 'save-failed']);
});

it('the next start removes only the temporary files of dead processes', async () => {
  const { host, outputDir } = start();
  mkdirSync(outputDir);
  // Never removed here, so it looks like the remains of a process that died while saving.
  const left = await makeTemporaryFolder(host, outputDir);
  writeFileSync(join(left.path, '1.part'), 'half');
  // Names that were about to be used: one still held by its empty file, one taken by the user since.
  for (const name of ['1.png', '2.png']) writeFileSync(join(left.path, name), '');
  // The empty file is a reserved name and must go. `2.png` has content, so it must stay although
  // the temporary folder lists its name.
  writeFileSync(join(outputDir, '1.png'), '');
  writeFileSync(join(outputDir, '2.png'), png);
  // Belongs to a host with its own user data, so the cleanup of the first host must leave it
  // alone.
  const ofAnother = await makeTemporaryFolder(testHost(), outputDir);
  const onUnpluggedDrive = join(host.userData, 'drive');
  mkdirSync(onUnpluggedDrive);
  const unplugged = await makeTemporaryFolder(host, onUnpluggedDrive);
  const unpluggedWhileSaving = await makeTemporaryFolder(host, onUnpluggedDrive);
  // Renaming the parent stands for pulling out the drive while two temporary folders are still on
  // it.
  renameSync(onUnpluggedDrive, `${onUnpluggedDrive}-away`);
  // Must not fail although the folder is out of reach. It is left for a later cleanup, which the
  // end of this test checks.
  await unpluggedWhileSaving.remove();
  await expect(makeTemporaryFolder(host, onUnpluggedDrive)).rejects.toThrow('ENOENT');

  // A note that was cut off names the user's own folder.
  writeFileSync(join(host.userData, 'unfinished-saves', 'torn'), outputDir);

  await removeAbandonedFolders(host);
  expect(readdirSync(outputDir).sort()).toEqual([basename(ofAnother.path), '2.png']);
  // Once the drive is back, the next cleanup finds both folders. The notes are then all gone,
  // including the torn one and any from the attempt that failed.
  renameSync(`${onUnpluggedDrive}-away`, onUnpluggedDrive);
  await removeAbandonedFolders(host);
  expect([unplugged, unpluggedWhileSaving].map(({ path }) => existsSync(path))).toEqual([false, false]);
  expect(readdirSync(join(host.userData, 'unfinished-saves'))).toEqual([]);
});
