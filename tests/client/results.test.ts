/*
 * Saves pictures from the service through the client's bridge and checks the files on disk, in
 * good cases and when the connection, the folder or the disk fails. beforeAll pays for three
 * pictures once, through the API inside the page, and the tests share their addresses. Before each
 * test folder gets a new name, but isn't created, so file names start without a suffix. save
 * passes on the usual request with the changes a test needs, and its savedPaths and failures are
 * then compared with what lies in the folder.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { SaveGeneratedImagesRequest } from '../../contracts/bridge/resultChannels';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { loadPageCode } from './loadPageCode';

/**
 * Only a type for this side. The object itself is loaded into the page by loadPageCode, so it can
 * be used only inside the functions given to evaluate.
 */
declare const pageApi: typeof import('./pageApi');

let client: TestClient;
const { order } = drive(() => client);
/** Where the service keeps three pictures that were paid for. */
let images: string[];
let folder: string;

beforeAll(async () => {
  client = await launchClient();
  await loadPageCode(client.page, 'tests/client/pageApi.ts', 'pageApi');
  // This function runs in the page and can't see the variables of the test, so the login is handed
  // over as an argument.
  images = await client.page.evaluate(async (login) => {
    const session = await pageApi.publicApi.login({ ...login, device_id: pageApi.getDeviceId() });
    const api = pageApi.createApiClient({ accessToken: session.access_token });
    const { task_id } = await api.submitGenerationV2({
      ...{
        model: 'image_gpt_2_5',
        business_mode: 'domestic',
        workspace: 'multi_image',
        client_request_id: 's1',
      },
      ...{
        prompt: '保温杯',
        output_count: 3,
        aspect_ratio: '1:1',
        aspectRatio: '1024x1024',
        resolution: '1K',
      },
    });
    // Asks again every 50 ms until the task has ended. The loop has no limit of its own; the time
    // limit of beforeAll ends the wait.
    for (;;) {
      const { data, terminal } = await api.queryGenerationV2Task(task_id);
      if (terminal) return data.result_urls as string[];
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  }, client.service.login);
  expect(images).toHaveLength(3);
});
afterAll(() => client?.close());

let round = 0;
beforeEach(() => {
  folder = join(client.root, `成品 ${++round}`);
});

/**
 * Later keys win, so a test can replace the folder, for example, and keep the rest.
 */
const save = (request: Partial<SaveGeneratedImagesRequest> = {}) =>
  client.page.evaluate((wish) => orvanta.saveGeneratedImages(wish), {
    images,
    outputDir: folder,
    imageNumbers: [1, 2, 3],
    ...request,
  });

/** The widths of the pictures that a page shows under these addresses. */
const widths = (addresses: string[]) =>
  client.page.evaluate(
    (sources) =>
      Promise.all(
        sources.map(async (src) => {
          const image = Object.assign(new Image(), { src });
          // Rejects when the picture can't be loaded or decoded, so a bad address fails the test
          // instead of giving a width of 0.
          await image.decode();
          return image.naturalWidth;
        }),
      ),
    addresses,
  );

test('three pictures land in the chosen folder, show in the page, and can be cut', async () => {
  mkdirSync(folder);
  client.user.willChoose(folder);
  const chosen = await client.page.evaluate(() => orvanta.selectDirectory());
  const { savedPaths, failures } = await save({ outputDir: chosen });
  expect(failures).toEqual([]);
  expect(savedPaths).toEqual(['1.jpg', '2.jpg', '3.jpg'].map((name) => join(folder, name)));
  const previews = await client.page.evaluate((paths) => orvanta.fileUrls(paths), savedPaths);
  expect(await widths(previews)).toEqual([1024, 1024, 1024]);
  // Two rows and two columns give four parts, of which displayOutputCount keeps 3. Each is half of
  // 1024 wide, hence 512.
  const cut = await client.page.evaluate(
    (url) => orvanta.sliceGeneratedImage({ url, rows: 2, cols: 2, displayOutputCount: 3 }),
    images[0] ?? '',
  );
  expect(await widths(cut.previewUrls)).toEqual([512, 512, 512]);
});

test('saving twice overwrites nothing, and a broken connection leaves no half picture', async () => {
  const first = await save();
  // Latin-1 turns each byte into one character, so equal strings mean equal files.
  const content = (path: string) => readFileSync(path, 'latin1');
  const before = first.savedPaths.map((path) => ({
    content: content(path),
    written: statSync(path).mtimeMs,
  }));
  await order('cutResult');
  const second = await save();
  expect(second.savedPaths).toEqual(['1_1.jpg', '2_1.jpg', '3_1.jpg'].map((name) => join(folder, name)));
  for (const [index, { content: expected, written }] of before.entries()) {
    expect(statSync(first.savedPaths[index] ?? '').mtimeMs).toBe(written);
    // Compared here rather than by expect, so that a failure doesn't print a whole picture.
    expect(content(first.savedPaths[index] ?? '') === expected).toBe(true);
    expect(content(second.savedPaths[index] ?? '') === expected).toBe(true);
  }
  // Three files from each save. A partial file left by the broken connection would be a seventh.
  expect(readdirSync(folder)).toHaveLength(6);
});

test('a dead address fails its own picture only', async () => {
  await order('deadResult', { match: { path: new URL(images[1] ?? '').pathname }, times: 0 });
  const { savedCount, failures } = await save();
  // Removed before the expectations, so that a failed one doesn't leave the dead address to later
  // tests.
  await client.control('DELETE', '/scenarios', {});
  expect([savedCount, ...failures]).toEqual([2, '第 2 个结果：资源下载失败，可重新保存']);
  // The names follow imageNumbers, so the failed picture leaves a gap instead of moving 3 to 2.
  expect(readdirSync(folder)).toEqual(['1.jpg', '3.jpg']);
});

test('a folder that was deleted is made again, one that can not be says so', async () => {
  mkdirSync(folder);
  rmSync(folder, { recursive: true });
  expect((await save()).savedCount).toBe(3);
  // A drive that was unplugged looks like this.
  symlinkSync(join(client.root, 'unplugged'), `${folder}-link`);
  const { failures } = await save({ outputDir: join(`${folder}-link`, '成品') });
  expect(failures[0]).toBe('第 1 个结果：无法创建保存目录');
});

const mount = (...options: string[]) => spawnSync('mount', options).status === 0;
const canMount = () => {
  const place = join(client.root, 'trial');
  mkdirSync(place, { recursive: true });
  // Mounts and unmounts once as a trial. If the mount program is missing or refuses, the status
  // isn't 0 and the test is skipped.
  return mount('-t', 'tmpfs', 'trial', place) && spawnSync('umount', [place]).status === 0;
};

test('a full disk and a read-only one give their message, and what was saved stays', async ({ skip }) => {
  if (!canMount()) skip('This test needs a small file system of its own, and may not mount one here.');
  const { savedPaths } = await save({ outputDir: `${folder}-elsewhere` });
  // Sizes in KiB, rounded up to whole blocks of 4096 bytes: a file of 5000 bytes takes 2 blocks,
  // so 8.
  const sizes = savedPaths.map((path) => Math.ceil(statSync(path).size / 4096) * 4);
  // Room for the two largest pictures and 8 KiB more. With 40, 44 and 48 that is 132 - 40 + 8 =
  // 100: any two fit, since they need at most 92, but all three would need 132.
  const roomForTwo = sizes.reduce((sum, size) => sum + size) - Math.min(...sizes) + 8;
  mkdirSync(folder);
  mount('-t', 'tmpfs', '-o', `size=${roomForTwo}k`, 'small', folder);
  try {
    const full = await save();
    expect(full.savedCount).toBe(2);
    expect(full.failures[0]).toMatch(/^第 \d 个结果：磁盘空间不足$/);
    // A remount keeps the contents, so the two saved pictures are still there to be checked.
    mount('-o', 'remount,ro', folder);
    const readOnly = await save();
    expect(readOnly.savedCount).toBe(0);
    expect(readOnly.failures[0]).toBe('第 1 个结果：目录没有写入权限，请重新选择目录');
    const kept = full.savedPaths.filter(Boolean);
    expect(readdirSync(folder)).toEqual(kept.map((path) => basename(path)));
    for (const path of kept) {
      // The copies saved elsewhere have the same names, because both folders were empty at first,
      // and show what complete files look like.
      expect(readFileSync(path).equals(readFileSync(join(`${folder}-elsewhere`, basename(path))))).toBe(true);
    }
  } finally {
    // Runs after a failed expectation too; otherwise the small disk would stay mounted after the
    // test.
    spawnSync('umount', [folder]);
  }
});
