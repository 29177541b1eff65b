/*
 * Takes the real client from a model picture and garments to saved pictures, and checks what was
 * uploaded, paid for and saved. One client serves the tests in turn, and beforeAll leaves it with
 * one model picture, three garments and bound poses. The first test has to come first, since it
 * expects exactly 3 and then 6 saved files; the second counts from what it finds. Payments are
 * read through submissions and files through savedFiles, so a picture that merely shows on the
 * page is not enough.
 */
import './ownDisplay';
import { mkdirSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive, requestLog } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

const picture = (name: string) => join(projectRoot, `service/pictures/${name}.webp`);

let client: TestClient;
/**
 * The client is launched only in beforeAll, so drive gets a function instead of the still unset
 * variable.
 */
const { axeViolations, button, inPage, openPage, order, savedFiles, screenshots, unreachableControls } =
  drive(() => client);
const field = (label: string) => client.page.getByLabel(label, { exact: true });
const uploads = async () =>
  (await requestLog(client)).filter(({ path }) => /upload.*complete/.test(path)).length;

/** Saves the newest picture into a new folder, and expects one file there. */
async function saveNewestAs(name: string) {
  // Each caller needs a name of its own, because mkdirSync throws when the folder exists. The
  // choice of folder is prepared before the click that asks for it.
  const folder = join(client.root, name);
  mkdirSync(folder);
  client.user.willChoose(folder);
  const card = inPage('article').first();
  await card.hover();
  await card.getByRole('button', { name: '另存为' }).click();
  await expect.poll(() => readdirSync(folder)).toEqual([expect.stringMatching(/^garment_01\.\w+$/)]);
}

beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
  await openPage('姿势参考生图');
  await button('添加模特和服装后开始生成').waitFor();
  await field('上传模特图').and(inPage('input')).setInputFiles(picture('poses/model-stand'));
  await button('替换模特图').waitFor();
  await field('上传服装图').and(inPage('input')).setInputFiles(['garment', 'garment2', 'w-mug'].map(picture));
  // One picture is planned for each garment, so the 3 on the button shows that all three files
  // have arrived.
  await button('开始生成 · 3 张').waitFor();
  await button('绑定姿势库').click();
  await field('姿势库预览').getByRole('button').first().waitFor();
  await screenshots('pose-library');
  await button('使用全部姿势').click();
  await inPage('textarea').fill('光线自然');
});
afterAll(() => client?.close());

test('of two batches in a row, the second uploads only its new poses', async () => {
  // A double click must order one batch only: a second one would show up as more than 3 files or
  // payments.
  await button('开始生成 · 3 张').dblclick();
  await expect.poll(() => savedFiles()).toHaveLength(3);
  const first = await uploads();
  // Clicks around the end of a batch don't order the next one. The button is free at that end.
  await button('开始生成 · 3 张').click({ trial: true });
  // The trial click above only waits until the button can be clicked. The pause then moves the
  // real click away from the end of the batch.
  await client.page.waitForTimeout(4_000);
  await button('开始生成 · 3 张').click();
  await expect.poll(() => savedFiles()).toHaveLength(6);
  // The second batch adds 3 uploads, one for each new pose. Sending the model picture and the
  // three garments again would add 4 more and give 14.
  expect([first, await uploads()]).toEqual([7, 10]);
  expect(await submissions(client)).toEqual(Array(6).fill(PAID_ONCE));
  expect(savedFiles().map((path) => basename(path))).toContainEqual(expect.stringMatching(/^garment2_01\./));
  expect([await axeViolations(), await unreachableControls()]).toEqual([[], []]);
  await saveNewestAs('copy');
});

test('killed while sending to a legacy model, the rest is continued and each picture is paid and saved once', async () => {
  // Earlier tests leave payments and files behind, so this test counts only what comes after these
  // two numbers.
  const [sentBefore, filesBefore] = [(await submissions(client)).length, savedFiles().length];
  const sent = async () => (await submissions(client)).slice(sentBefore);
  await order('replyLate', { value: 600, times: 0 });
  await inPage('select[aria-label=生成模型]').selectOption('image_gpt');
  await field('统一数量').fill('2');
  await button('应用到全部').click();
  await button('开始生成 · 6 张').click();
  // Three garments with 2 pictures each make 6 tasks. The kill must come when 4 are sent, which
  // leaves the 2 that the continue button names below.
  await expect.poll(sent).toHaveLength(4);
  await client.kill();
  // Cleared while the client is down, so that the late replies don't follow it into its next run.
  await client.control('DELETE', '/scenarios', {});
  await client.start();
  await signInAgain(client);
  await openPage('姿势参考生图');

  await expect.poll(() => savedFiles()).toHaveLength(filesBefore + 4);
  await screenshots('pose-generation');
  const unsent = client.page.getByRole('region', { name: '继续未提交的原请求' });
  await unsent.getByText('1.6 点').waitFor();
  // The two open tasks cost 1.6 points together, 0.8 each. At the new price of 3 they cost 6, so
  // the first click may only show the new sum, and sent stays at 4 until the second click agrees
  // to it.
  await client.control('PATCH', '/prices', { image_gpt: { '1K': 3 } });
  await button('继续未提交的 2 个任务').click();
  await unsent.getByText('价格已更新，未提交').waitFor();
  await unsent.getByText('6 点').waitFor();
  expect(await sent()).toHaveLength(4);
  await button('继续未提交的 2 个任务').click();
  await expect.poll(() => savedFiles()).toHaveLength(filesBefore + 6);
  expect(await sent()).toEqual(Array(6).fill(PAID_ONCE));
  await saveNewestAs('legacy-copy');

  const card = inPage('article').first();
  await card.hover();
  await card.getByRole('button', { name: '重新生成' }).click();
  await expect.poll(() => savedFiles()).toContainEqual(expect.stringContaining('garment_01_重生成_'));
  // The six of the batch and the one picture made again.
  expect(await sent()).toEqual(Array(7).fill(PAID_ONCE));
});

test('an own pose that was refused for lack of points is confirmed later, and can be bound', async () => {
  await button('更换姿势').click();
  await client.page.getByRole('radio', { name: '自定义姿势库' }).click();
  await client.page.getByText('还没有可使用的姿势，请先上传姿势图片。').waitFor();
  // Ordered before the upload, so that the refusal is in place whenever the confirmation is first
  // requested.
  await order('pointsRefused', { match: { path: '/client/pose/mannequin/confirm' } });
  // The picture on disk is WebP; converting it makes the bytes agree with the name and type given
  // below.
  const photo = await sharp(picture('poses/model-sit')).jpeg().toBuffer();
  await field('上传自定义姿势图片').setInputFiles({ name: 'sit.jpg', mimeType: 'image/jpeg', buffer: photo });
  await client.page.getByText('1 张原图 · 1 项可确认入库').click();
  await screenshots('pose-conversions');
  expect(await axeViolations()).toEqual([]);
  await button('确认入库').click();
  await client.page.getByText('姿势已可使用，本次实扣 0.30 点。').waitFor();
  await button('使用全部姿势').click();
  await client.page.getByText('已选 1 个').waitFor();
  // An array in toMatchObject must also match in length, so a second confirmation would fail here.
  expect(await client.control('GET', '/pose/confirmations/main')).toMatchObject([{ charged: 0.3 }]);
});
