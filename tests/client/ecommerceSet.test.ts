/*
 * Makes sets of product images through the client's window and follows them to the files on disk
 * and the charges at the practice service. All tests share one client. Before each, leftover
 * scenarios are withdrawn and the present files and submissions are noted, so that a test judges
 * just what it adds. The page's form and results do carry over: the second test saves and reuses
 * images that the first has made.
 */
import './ownDisplay';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

const photos = ['w-bottle', 'hero', 'leaf'].map((name) =>
  join(projectRoot, `pages/public/showcase/v6/${name}.jpg`),
);
/**
 * Limits a scenario to the requests that submit an image, so that others neither use it up nor
 * count towards `skip`.
 */
const SET_SUBMIT = { match: { path: '/client/generation/submit' } };

let client: TestClient;
const { button, openPage, chooseFiles, order, requests, savedFiles, ...ui } = drive(() => client);
const text = (words: string | RegExp) =>
  ui.inPage().getByText(words, { exact: true }).filter({ visible: true }).first();
const prompt = (index: number) => client.page.getByRole('textbox', { name: `第 ${index} 张逐图提示词` });

beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
});
afterAll(() => client?.close());

let earlier: { files: string[]; submissions: number };
const newFiles = () => savedFiles().filter((name) => !earlier.files.includes(name));
/**
 * Submissions are told apart by position, not by content: equal entries are common, and new ones
 * follow the earlier ones.
 */
const newSubmissions = async () => (await submissions(client)).slice(earlier.submissions);
/** The names of the new files, which must all be in one set's folder. */
function setFiles(): string[] {
  // A path outside a set's folder gives an empty match. Its id is then `undefined`, which counts
  // as a second set next to a real one, and its name becomes the word "undefined", so neither
  // slips through.
  const parts = newFiles().map((path) => /商品套图_(ecommerce-set-[^/]+)\/(.+)$/.exec(path) ?? []);
  // None is allowed too, because this is polled before the first file is there.
  expect(new Set(parts.map(([, id]) => id)).size).toBeLessThan(2);
  return parts.map(([, , name]) => String(name));
}

beforeEach(async () => {
  // An order with `times: 0` stays in force until it is withdrawn, and would reach into the next
  // test.
  await client.control('DELETE', '/scenarios', {});
  earlier = { files: savedFiles(), submissions: (await submissions(client)).length };
  await openPage('商品套图');
});

async function removePhotos(): Promise<void> {
  // The pictures behind a deleted one move up, so the first is deleted until no first one is left.
  while (await button('删除@图片1').count()) {
    await button('删除@图片1').click();
    // Asked where a text names it.
    if (await button('确认删除').count()) await button('确认删除').click();
  }
}

async function uploadPhotos(): Promise<void> {
  await removePhotos();
  await chooseFiles(photos, 1);
  // The third picture's button shows that all three were taken in.
  await button('删除@图片3').waitFor();
}

async function fillForm(model: string, count: number): Promise<void> {
  await uploadPhotos();
  await client.page.getByLabel('图片模型').selectOption(model);
  await client.page.getByLabel('套图数量').selectOption(String(count));
  for (let index = 1; index <= count; index += 1) {
    await prompt(index).click();
    await client.page.keyboard.press('Control+a');
    // The text names the model, the count and the place, so a prompt restored later can't be
    // mistaken for one of another run.
    await client.page.keyboard.insertText(`${model} 的 ${count} 个画面之 ${index}`);
  }
}

/** Types as an input method does: the spelling first, then the characters in its place. */
async function compose(spelling: string, characters: string): Promise<void> {
  const session = await client.page.context().newCDPSession(client.page);
  const end = spelling.length;
  // Shows the spelling as unfinished text with the caret at its end. The text inserted next takes
  // its place, as when a candidate is picked. Plain typing wouldn't go through a composition at
  // all.
  await session.send('Input.imeSetComposition', { text: spelling, selectionStart: end, selectionEnd: end });
  await session.send('Input.insertText', { text: characters });
  await session.detach();
}

test('photos, an analysis and an edited plan become a set; the image that fails is redone alone', async () => {
  const { keyboard } = client.page;
  await ui.screenshots('empty');
  await uploadPhotos();
  const shown = button('替换@图片2').locator('img');
  // A small copy: photos as large as cameras take them would hold up the window.
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(320);
  await client.page.getByLabel('@图片2用途').selectOption('scene');
  await client.page.getByLabel('图片模型').selectOption('image_nanoBanana2_1');
  await client.page.getByLabel('图片比例').selectOption('3:4');
  await client.page.getByRole('textbox', { name: /^补充说明/ }).click();
  await compose('yanyong', '沿用');
  await keyboard.type('@');
  await client.page
    .getByRole('option', { name: /场景参考/ })
    .filter({ hasText: '图片2' })
    .click();
  await compose('deguangxian', '的光线');
  await button('分析商品图').click();
  await text('分析成功').waitFor();
  const [analysis] = await requests('/client/ecommerce-set/analyze');
  expect(analysis?.body).toMatchObject({
    notes: { plain_text: '沿用@图片2 的光线', mentions: [{ token: '@图片2', role: 'scene' }] },
  });

  await prompt(2).click();
  await keyboard.press('Control+End');
  await keyboard.type('@');
  // One step up from the first option wraps round to the last, picture 3. The request checked
  // below proves it.
  await keyboard.press('ArrowUp');
  await keyboard.press('Enter');
  await compose('yeying', '叶影');
  // Two images get through and the third to be submitted fails.
  await order('taskFailed', { ...SET_SUBMIT, skip: 2 });
  await button('生成套图').click();
  await text('1 张生成失败；成功图片已保留').waitFor();
  const sent = await requests(SET_SUBMIT.match.path);
  // Which image is submitted third isn't fixed, so its number is read from the end of the request
  // id: an id ending in `-3` gives 3.
  const failed = Number(sent[2]?.clientRequestId?.at(-1));
  expect(sent.find(({ clientRequestId }) => clientRequestId?.endsWith('-2'))?.body).toMatchObject({
    model: 'image_nanoBanana2_1',
    // Sent are the pictures 1 and 3, which this model knows by their places.
    prompt: expect.stringMatching(/^@图片1.*@图片2 叶影$/),
    urls: [expect.any(String), expect.any(String)],
  });
  // If image 3 failed, these are `1.jpg`, `2.jpg` and `4.jpg`, in the sorted order of
  // `savedFiles`.
  const kept = [1, 2, 3, 4].filter((index) => index !== failed).map((index) => `${index}.jpg`);
  expect(setFiles()).toEqual(kept);
  await ui.screenshots('partial');
  expect(await ui.axeViolations()).toEqual([]);
  expect(await ui.unreachableControls()).toEqual([]);

  await button(`重新生成第 ${failed} 张图片`).click();
  await text(`第 ${failed} 张重做已完成；新结果可在任务历史查看`).waitFor();
  // The redone image gets a name of its own and joins the files already there.
  expect(setFiles().filter((name) => !kept.includes(name))).toEqual([
    expect.stringMatching(`^${failed}_重生成_`),
  ]);
  const refunded = { ...PAID_ONCE, paid: 0 };
  // In order: the analysis, two images, the refunded failure, the fourth image and the redone one.
  expect(await newSubmissions()).toEqual([PAID_ONCE, PAID_ONCE, PAID_ONCE, refunded, PAID_ONCE, PAID_ONCE]);
});

test('one image is saved again, and library pictures and results become the references of another kind of set', async () => {
  await button('下载单张').first().press('Enter');
  await text('已保存 1 张图片到保存路径').waitFor();
  expect(setFiles()).toHaveLength(1);

  await openPage('资产库');
  // The answer to the file dialog is laid down before the click that opens it.
  client.user.willChoose(...photos.slice(0, 1));
  await button('导入资产').click();
  await text('w-bottle').waitFor();
  await openPage('商品套图');
  await removePhotos();
  await ui.inPage().getByLabel('套图类型').getByText('主图套图').click();
  // The first test had chosen 3:4; changing the kind of set brings its own ratio.
  expect(await client.page.getByLabel('图片比例').inputValue()).toBe('1:1');
  await button('从资产库选择').click();
  // The locator is evaluated anew at each click and matches unselected tiles, so the second click
  // can't undo the first.
  const tiles = client.page.getByRole('dialog').getByRole('button', { pressed: false });
  await tiles.filter({ hasText: 'w-bottle' }).click();
  await tiles.filter({ hasText: '套图' }).first().click();
  await ui.screenshots('library');
  expect(await ui.axeViolations()).toEqual([]);
  await button('添加所选 2 张').click();
  await text('已从资产库添加 2 张图片').waitFor();
  const roles = [1, 2].map((number) => client.page.getByLabel(`@图片${number}用途`).inputValue());
  // The imported photo comes in as a product picture, the earlier result as a reference.
  expect(await Promise.all(roles)).toEqual(['product', 'reference']);
  expect(await newSubmissions()).toEqual([]);
  // Back to the kind of set that the restart test looks for in the history. `fillForm` doesn't set
  // it.
  await ui.inPage().getByLabel('套图类型').getByText('详情页套图').click();
});

test('Vessa 3.5: a refused quote says why, and the same set is continued; the image that fails is redone alone', async () => {
  await fillForm('image_gpt_2_5', 3);
  await order('httpStatus', { value: 503, times: 0, match: { path: '/client/generation-v2/quote' } });
  await button('生成套图').click();
  await button('取消未提交请求').waitFor();
  await ui.inPage().getByText('当前服务暂不可用，请稍后重试').first().waitFor();
  await ui.screenshots('quote-refused');
  // The quote comes before any submission, so its refusal leaves nothing to pay.
  expect(await newSubmissions()).toEqual([]);

  await client.control('DELETE', '/scenarios', {});
  await order('taskFailed');
  await button('继续生成').click();
  await text('1 张失败，成功图片已保留').waitFor();
  expect(setFiles()).toHaveLength(2);

  const line = await ui
    .inPage()
    .getByText(/^第 \d 张：/)
    .innerText();
  // The first five characters are the image's name: `第 2 张：` gives `第 2 张`, which the button and
  // the notice repeat.
  await button(`重新生成${line.slice(0, 5)}图片`).click();
  await text(`${line.slice(0, 5)}重做已完成；新结果可在任务历史查看`).waitFor();
  expect(setFiles()).toHaveLength(3);
  // The failure comes first because the order strikes the first submission. The other two images
  // and the redone one follow, each paid.
  expect(await newSubmissions()).toEqual([{ ...PAID_ONCE, paid: 0 }, ...Array(3).fill(PAID_ONCE)]);
});

test.each(['image_gpt', 'image_gpt_2_5'])(
  'killed in mid-run on %s, every accepted image is saved and charged once, and the set ends',
  async (model) => {
    await fillForm(model, 6);
    // Holds back every reply, so that the kill surely falls in the middle of the run.
    await order('replyLate', { value: 600, times: 0 });
    await button('生成套图').click();
    // With no reply coming in, the page stops at four of the six images; the other two are never
    // submitted.
    await expect.poll(newSubmissions).toHaveLength(4);
    await ui.screenshots(`running-${model}`);
    await client.kill();
    // Withdrawn while the client is down, so that its first requests after the start are answered
    // without delay.
    await client.control('DELETE', '/scenarios', {});
    await client.start();
    await signInAgain(client);
    await openPage('商品套图');

    await expect.poll(setFiles).toHaveLength(4);
    // On this model the unsent rest waits as a request that can be continued or cancelled.
    // Cancelling it lets the set end.
    if (model === 'image_gpt_2_5') await button('取消未提交请求').click();
    await button(/^详情页套图 · 6 张\s*部分成功/)
      .first()
      .click();
    // The two models word this differently, with and without `生成` and with another punctuation
    // mark; the pattern takes both.
    await text(/^2 张(生成)?失败.成功图片已保留$/).waitFor();
    expect(
      await ui
        .inPage()
        .getByAltText(/^生成结果 \d$/)
        .count(),
    ).toBe(4);
    expect(await prompt(6).textContent()).toBe(`${model} 的 6 个画面之 6`);
    // Still the same four: the restart fetched the accepted images and submitted none again.
    expect(await newSubmissions()).toEqual(Array(4).fill(PAID_ONCE));
  },
);
