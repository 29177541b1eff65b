/*
 * Drives the generation pages from the form to the files on disk and compares what was saved with
 * what the service was paid for. The first test follows one template and one collage through a
 * lost reply and a restart; the second sends six orders over four modes. `savedRatios` waits for
 * the files and measures them, while `submissions` gives the ledger. `beforeEach` launches and
 * signs in a client for each test, so counts start from nothing.
 */
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

let client: TestClient;
const steps = drive(() => client);
const {
  button,
  inPage,
  openDevelopmentPage,
  chooseFiles,
  order,
  requests,
  savedFiles,
  axeViolations,
  screenshots,
} = steps;
const field = (label: string) => inPage().getByLabel(label, { exact: true });
const photo = join(projectRoot, 'service/pictures/w-tumbler.webp');

/**
 * The heading is what tells pages of one mode apart: `product` is opened below under two titles,
 * depending on `businessMode`.
 */
async function open(mode: string, title: string, businessMode?: string): Promise<void> {
  await openDevelopmentPage(mode, businessMode);
  await inPage().getByRole('heading', { name: title, level: 1 }).waitFor();
}

/** Waits for this many files, and returns their distinct ratios of width to height, to two decimals. */
async function savedRatios(pattern: RegExp, count: number): Promise<number[]> {
  // The count has to be reached first, since the sizes are read just once from the files that
  // exist at that moment.
  await expect.poll(() => savedFiles(pattern)).toHaveLength(count);
  const sizes = await Promise.all(
    savedFiles(pattern).map((name) => sharp(join(client.home, 'Pictures', name)).metadata()),
  );
  // Equal ratios collapse into one entry, so a result such as `[0.75]` with a count of 4 says that
  // all four files have the same shape.
  return [...new Set(sizes.map(({ width, height }) => Math.round((width / height) * 100) / 100))];
}

beforeEach(async () => {
  client = await launchClient({ serviceOptions: process.env.ORVX_SHOTS ? [] : ['--plain'] });
  await signIn(client);
});
afterEach(() => client.close());

test('a template is saved and applied within its page, and a collage with a lost reply becomes four files', async () => {
  await open('product', '跨境主图', 'crossBorder');
  // Left here on the cross-border page: saving and applying a template on the other page must not
  // change it, which the last look at this field confirms.
  await field('主图方案1提示词').fill('另一页的内容');
  await field('自定义语言').fill('不该上传');
  await open('product', '四图生成');
  // No photo has been chosen yet, so this press must end in the notice. An order sent here would
  // also show in the ledger, which has to hold one entry at the end.
  await button(/^开始生成/).click();
  await inPage().getByText('请先上传商品图').waitFor();

  await field('主图方案1提示词').fill('杯子立在石台上');
  await field('输出比例').selectOption('3:4');
  await button('保存模板').click();
  await client.page.getByPlaceholder('模板名称').fill('石台');
  await client.page.keyboard.press('Enter');
  await client.page.getByRole('dialog').waitFor({ state: 'detached' });
  const created = (await requests('/client/templates')).find(({ method }) => method === 'POST');
  expect(created).toMatchObject({
    leaks: [],
    body: { asset_scope: ['场景图', '模特图'], protected_template: true },
  });
  // `payload` is compared as a whole, unlike the body above, where `toMatchObject` lets other keys
  // pass. One more changed field in the template would fail here.
  expect(created?.body).toHaveProperty('payload', {
    param_product_prompt_mode_提示词模式: '分开控制',
    prompt_主图方案1提示词: '杯子立在石台上',
    param_product_ratio_输出比例: '3:4',
  });

  // Moves the ratio off 3:4 and then loads another template over the prompts, so that the values
  // read afterwards can only come from applying 石台.
  await field('输出比例').selectOption('1:1');
  await field('读取模板').selectOption({ label: '随行杯 · 夏日海岸' });
  expect(await field('主图综合提示词').inputValue()).toContain('浅色沙滩');
  await field('读取模板').selectOption({ label: '石台' });
  expect([await field('主图方案1提示词').inputValue(), await field('输出比例').inputValue()]).toEqual([
    '杯子立在石台上',
    '3:4',
  ]);
  await screenshots('product-template');
  await open('product', '跨境主图', 'crossBorder');
  expect(await field('主图方案1提示词').inputValue()).toBe('另一页的内容');
  await open('product', '四图生成');

  await chooseFiles([photo]);
  await order('replyLost');
  // The second press of the double click must not become a second order; the ledger is checked for
  // that after the restart.
  await button(/^开始生成/).dblclick();
  await inPage('article')
    .getByText(/请勿重复/)
    .first()
    .waitFor();
  await screenshots('product-lost-reply');
  await client.restart();
  await signInAgain(client);
  expect(await savedRatios(/domestic_product_/, 4)).toEqual([3 / 4]);
  // Looked up by the template's prompt and then without a filter: the one submission was made with
  // the applied text, and nothing else was sent.
  expect(await submissions(client, '杯子立在石台上')).toEqual([PAID_ONCE]);
  expect(await submissions(client)).toHaveLength(1);

  await open('product', '四图生成');
  await inPage('header').getByText('已完成').waitFor();
  await screenshots('product');
  expect([await axeViolations(), await steps.unreachableControls()]).toEqual([[], []]);
  await button('使用教程').click();
  await expect
    .poll(() =>
      client.page
        .getByRole('dialog')
        .locator('video')
        .evaluate((video: HTMLVideoElement) => video.duration),
    )
    .toBe(9);
  await screenshots('tutorial');
});

test('each other mode gives its files, paid once; the video after a lost reply', async () => {
  const generate = async () => {
    // The pages' buttons lie in one place, and a press counts only after the pointer has moved.
    await client.page.mouse.move(0, 0);
    await button(/^开始生成|^立即生成图片/).click();
  };
  await open('video', '视频生成');
  await chooseFiles([photo]);
  await field('动作描述 / 视频提示词').fill('镜头环绕商品');
  await field('视频时长').selectOption('4');
  await order('replyLost');
  await generate();
  // Waits until the service has the video order before leaving the page, so that the lost reply
  // falls on this order and not on the one of the next mode.
  await expect.poll(() => submissions(client)).toHaveLength(1);

  await open('buyer_show', '买家秀生成');
  await chooseFiles([photo], 1);
  await generate();

  await open('detail', '详情页图片');
  await chooseFiles([photo]);
  await generate();
  expect(await savedRatios(/domestic_detail_/, 9)).toEqual([3 / 4]);
  await inPage().getByText('Vessa 3.5（支持 4K）').click();
  await generate();

  await open('poster', '图片生成');
  await inPage().getByRole('textbox').fill('沙滩上的随行杯');
  await field('模型').selectOption('image_vessa2_5');
  await generate();
  // 9 / 16 is 0.5625, which `savedRatios` rounds to 0.56.
  expect(await savedRatios(/domestic_poster_/, 1)).toEqual([0.56]);
  await field('模型').selectOption('image_gpt_2_5');
  await generate();

  // Vessa 3.5 names its files after the request.
  expect(await savedRatios(/domestic-poster-/, 1)).toEqual([0.56]);
  expect(await savedRatios(/domestic-detail-/, 9)).toEqual([3 / 4]);
  expect(await savedRatios(/domestic_buyer_show_/, 4)).toEqual([1]);
  await expect.poll(() => savedFiles(/\.mp4$/)).toHaveLength(1);
  // One video, one buyer show, two detail orders and two posters make six. The video is in the
  // list once although its reply was lost.
  expect(await submissions(client)).toEqual(Array(6).fill(PAID_ONCE));
  for (const mode of ['poster', 'detail', 'buyer_show', 'video']) {
    await openDevelopmentPage(mode);
    await inPage('article').first().waitFor();
    await screenshots(mode);
    expect(await axeViolations()).toEqual([]);
  }
  const seconds = () =>
    inPage('article video').evaluate((video: HTMLVideoElement) => Math.round(video.duration));
  // A video's `duration` is NaN until its metadata has loaded, hence the poll. The 4 is the length
  // in seconds chosen in the form.
  await expect.poll(seconds).toBe(4);
});
