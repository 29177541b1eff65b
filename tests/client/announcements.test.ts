/*
 * Checks that the outcome of an order is announced in the live region 任务动态 even after the user has
 * moved to another page. An observer set up once collects the texts added to that region in a
 * global of the page, and `heard` reads them back. Each entry of `pages` becomes one test, which
 * places its order, goes to 帮助与账号 and waits for the expected texts. The list keeps growing across
 * tests, so they look at its end or at what came after their own press.
 */
import './ownDisplay';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn } from './signIn';

const photo = join(projectRoot, 'pages/public/showcase/v6/mug.jpg');

let client: TestClient;
const { button, chooseFiles, inPage, openPage, order } = drive(() => client);
const figure = () => join(client.root, 'figure.jpg');
const field = (label: string | RegExp) => inPage().getByLabel(label, { exact: true });

beforeAll(async () => {
  client = await launchClient({ patient: true });
  // `toFile` chooses the format by the extension, so the webp is converted to a JPEG.
  await sharp(join(projectRoot, 'service/pictures/poses/model-stand.webp')).toFile(figure());
  await signIn(client);
  // The region itself keeps only the last texts.
  await client.page.getByLabel('任务动态').evaluate((region) => {
    const heard: string[] = [];
    // `evaluate` returns copies, so the list has to live in the page itself for the observer to go
    // on filling it between calls.
    Object.assign(globalThis, { heard });
    new MutationObserver((changes) => {
      for (const { addedNodes } of changes)
        heard.push(...[...addedNodes].map(({ textContent }) => textContent ?? ''));
    }).observe(region, { childList: true });
  });
});
afterAll(() => client?.close());

const heard = () => client.page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard);

/**
 * What a test needs to know of a page. `fill` brings it to the point where `press` can be clicked.
 * `made` has to name all texts of a successful order, in any order, while `failed` is matched
 * against the last text alone.
 */
interface PaidPage {
  fill(): Promise<unknown>;
  press: string | RegExp;
  made: string[];
  /** Without it, the page orders as another one does. */
  failed?: RegExp;
}

const pages: Record<string, PaidPage> = {
  图片生成: {
    fill: () => field('生成提示词').fill('窗边的杯子'),
    press: '立即生成图片',
    made: ['图片生成：已提交', '图片生成：已保存 1 张'],
    failed: /^图片生成：生成失败/,
  },
  白底图: {
    fill: () => chooseFiles([photo]),
    press: '开始生成',
    made: ['白底图：已提交', '白底图：已保存 1 张'],
    failed: /^白底图：生成失败/,
  },
  'SKU 图片生成': {
    async fill() {
      await field('商品图').setInputFiles(photo);
      await field('两支装').check();
    },
    press: /生成 SKU 图$/,
    made: ['SKU 图片生成：已提交', 'SKU 图片生成：已保存 2 张'],
    failed: /^SKU 图片生成：2 个未完成/,
  },
  买家秀生成: {
    async fill() {
      await field('商品图').setInputFiles(photo);
      await field('商品名称').fill('陶瓷马克杯');
    },
    press: '生成 4 张买家秀',
    made: ['买家秀生成：已提交', '买家秀生成：评语已生成', '买家秀生成：已保存 4 张'],
  },
  小红书笔记生成: {
    async fill() {
      await field('商品名称').fill('陶瓷马克杯');
      await field('核心卖点').fill('釉面温润');
    },
    press: '生成小红书文案',
    made: ['小红书笔记生成：正在生成文案', '小红书笔记生成：文案生成完成'],
    failed: /^小红书笔记生成：文案生成失败/,
  },
  商品套图: {
    async fill() {
      await chooseFiles([photo], 1);
      // The button appears with the picture, so the analysis is not started without it.
      await button('删除@图片1').waitFor();
      await field('套图数量').selectOption('1');
    },
    press: '分析商品图',
    made: ['商品套图：正在分析', '商品套图：分析成功'],
  },
  模特换姿: {
    async fill() {
      await chooseFiles([figure()]);
      await button(/^打开姿势库/).click();
      await button('侧身迈步，选择姿势').click();
      await button('确认选择').click();
    },
    press: '立即生成',
    made: ['模特换姿：已提交', '模特换姿：已保存 1 张'],
    failed: /^模特换姿：失败/,
  },
  数字人口播: {
    async fill() {
      await field('文案内容').fill('十秒出汁，随身带。');
      await button('下一步：配音').click();
    },
    press: '生成音频',
    made: ['数字人口播：已提交 1 个音频生成任务。', '口播音频：已生成 1 个'],
  },
  'Vessa Agent': {
    fill: () => client.page.getByLabel('给 Agent 的消息').fill('给这只杯子出 4 张海报'),
    press: '发送消息',
    made: ['Vessa Agent：已发送', 'Vessa Agent：已回复'],
  },
};

test.each(Object.entries(pages))(
  '%s: how an order ends is heard while another page is shown',
  async (page, { fill, press, made, failed }) => {
    await openPage(page);
    await fill();
    // The failure comes first: a press just after a success would be taken for one too many.
    if (failed) {
      // Two failures, because the SKU page orders two pictures and its text has to say that both
      // are unfinished. Pages that order one leave a failure over, which the deletion below
      // removes before the second press.
      await order('taskFailed', { times: 2 });
      await button(press).click();
      await openPage('帮助与账号');
      await expect.poll(async () => (await heard()).at(-1)).toMatch(failed);
      await client.control('DELETE', '/scenarios', {});
      await openPage(page);
    }
    // Taken after the failed attempt, so that its texts stay out of the comparison.
    const before = (await heard()).length;
    await button(press).click();
    await openPage('帮助与账号');
    // Both lists are sorted, as the order of the texts is not fixed. They must also be equally
    // long, so a text heard twice does not match.
    await expect.poll(async () => (await heard()).slice(before).sort()).toEqual(made.sort());
  },
);
