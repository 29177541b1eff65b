/*
 * Drives one signed-in client through its picture form: by pointer and Chinese input, by keyboard
 * against a service that changes its price and loses a reply, then through preview, saving again,
 * the larger editor and a full prompt. The tests must run in order, because they share the page,
 * the files and the balance. The second counts on the two pictures and 498.4 points that the first
 * leaves, the caret test on its sentence, and the last on the mug that is still attached.
 */
import './ownDisplay';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { CDPSession, Locator } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn } from './signIn';

const pictures = join(projectRoot, 'pages/public/showcase/v6');

let client: TestClient;
/**
 * The helpers get a function, since `client` is still unset when this line runs.
 */
const { axeViolations, button, chooseFiles, order, requests, savedFiles, screenshots } = drive(() => client);
let inputMethod: CDPSession;
beforeAll(async () => {
  client = await launchClient();
  inputMethod = await client.page.context().newCDPSession(client.page);
  await signIn(client);
  await button('图片生成').first().click();
  // `prompt` is declared further down, which works because the hook runs after the whole module
  // has been evaluated.
  await prompt().waitFor();
});
afterAll(() => client?.close());

const prompt = () => client.page.getByRole('textbox', { name: '生成提示词' });
const cards = () => client.page.getByRole('article', { name: '图片生成' });
const press = async (...keys: string[]) => {
  for (const key of keys) await client.page.keyboard.press(key);
};

/** Types like an input method: sounds first, then the characters that the user picks. */
async function writeChinese(sounds: string, text: string): Promise<void> {
  // The caret sits behind the sounds with nothing selected: for `ba` both ends are 2. The inserted
  // text then replaces the open composition, so no Latin letters stay in the prompt.
  const end = { selectionStart: sounds.length, selectionEnd: sounds.length };
  await inputMethod.send('Input.imeSetComposition', { text: sounds, ...end });
  await inputMethod.send('Input.insertText', { text });
}

const files = () => savedFiles(/^domestic\/multi_image\//);

/** Goes on with the Tab key until it has come to a control. */
async function tabTo(control: Locator): Promise<void> {
  const isThere = () => control.evaluate((element) => element === document.activeElement);
  for (let presses = 0; !(await isThere()); presses += 1) {
    // The focus is checked before each press, so the error comes after 101 presses in vain.
    if (presses > 100) throw new Error('The Tab key never comes there.');
    await press('Tab');
  }
}

const addPictures = (...names: string[]) => chooseFiles(names.map((name) => join(pictures, `${name}.jpg`)));

test('two pictures from a Chinese sentence that names a picture, with the pointer', async () => {
  await addPictures('mug');
  await prompt().click();
  await writeChinese('ba', '把');
  await client.page.keyboard.type('@');
  await client.page.getByRole('option', { name: '商品图1' }).click();
  await writeChinese('fangzaichuangbian', '放在窗边');
  await button('增加生成张数').click();
  // Waiting for the price of two makes sure that the higher count has taken effect before the
  // order goes out.
  await client.page.getByText('1.6 点', { exact: true }).waitFor();
  await button('立即生成图片').click();

  await expect.poll(() => cards().getByRole('img').count()).toBe(2);
  expect(files()).toHaveLength(2);
  await button('图片 498.4 点').waitFor();
  // An array in `toMatchObject` must match in length too, so both pictures have to come from a
  // single submission.
  expect((await requests()).filter(({ kind }) => kind === 'submit')).toMatchObject([
    { body: { prompt: '把 [参考图:商品图1]放在窗边', reference_image_urls: [expect.any(String)] } },
  ]);
});

test('two of the newest model with the keyboard, through a new price, a lost reply and a dead address', async () => {
  await tabTo(client.page.getByLabel('模型', { exact: true }));
  await press('ArrowDown', 'End', 'Enter');
  // `exact` matters for such short texts: a loose search for `2 点` would also find `1.2 点`.
  await client.page.getByText('2 点', { exact: true }).waitFor();
  // Orders have to reach the service before the key press that sends the request they act on.
  await order('priceChanged');
  await tabTo(button('立即生成图片'));
  await press('Enter');
  await client.page.getByText('2.4 点', { exact: true }).waitFor();
  expect(files()).toHaveLength(2);

  await order('replyLost');
  await order('deadResult');
  await tabTo(button('继续生成'));
  await press('Enter');
  await cards().getByRole('button', { name: '预览第 2 张' }).waitFor();
  await expect.poll(savedFiles).toHaveLength(4);
  // 498.4 less 2.4 is 496: the lost reply and the dead address lead to no second charge.
  await button('图片 496 点').waitFor();
  expect(await cards().count()).toBe(3);
});

test('a result is previewed with its details and saved again, free of charge', async () => {
  await cards().getByRole('button', { name: '预览第 2 张' }).click();
  const preview = client.page.getByRole('dialog', { name: '生成结果预览' });
  await preview
    .getByRole('definition')
    .getByText(/Vessa ?3\.5/)
    .waitFor();
  await preview
    .getByRole('definition')
    .getByText(/放在窗边/)
    .waitFor();
  await screenshots('preview');
  expect(await axeViolations()).toEqual([]);
  await button('返回任务').click();

  const other = join(client.root, 'other');
  mkdirSync(other);
  // The answer to the system's dialog is prepared before the click that opens it.
  client.user.willChoose(other);
  await button('选择图片保存位置').click();
  await client.page.getByTitle(other).waitFor();
  await button('保存结果').click();
  await expect.poll(() => readdirSync(other)).toHaveLength(2);
  // Saving again adds two files in the new folder and none in the old place.
  expect(savedFiles()).toHaveLength(4);
  await button('图片 496 点').waitFor();
});

test('the larger editor continues at the caret, and its text stays when it closes', async () => {
  await prompt().click();
  // From the end of `放在窗边`, two steps left put the caret between `在` and `窗`. `木` typed in the
  // larger editor must land there and give `放在木窗边`.
  await press('Control+End', 'ArrowLeft', 'ArrowLeft');
  await button('展开').click();
  const larger = client.page.getByRole('textbox', { name: '完整生成提示词' });
  await expect.poll(() => larger.evaluate((editor) => editor === document.activeElement)).toBe(true);
  await writeChinese('mu', '木');
  await screenshots('expanded');
  await press('Escape');
  await larger.waitFor({ state: 'detached' });
  expect(await prompt().textContent()).toMatch(/商品图1.*放在木窗边$/);
});

test('a key in a full prompt with nine pictures draws one text and its length', async () => {
  // Eight more beside the mug make the nine that the loop below puts into the prompt.
  await addPictures('lamp', 'leaf', 'hero', 'product-a', 'product-b', 'product-c', 'w-mug', 'w-bottle');
  await prompt().click();
  await press('Control+a', 'Delete');
  for (let place = 0; place < 9; place += 1) {
    await client.page.keyboard.type('@');
    await press(...Array.from({ length: place }, () => 'ArrowDown'), 'Enter');
  }
  await client.page.evaluate(() => navigator.clipboard.writeText('长'.repeat(6000)));
  await press('Control+v');
  await client.page.getByText('5000/5000', { exact: true }).waitFor();
  // The paste of 6000 was cut at the limit of 5000. One character less leaves room for the one
  // that is measured.
  await press('Backspace');
  // Each chip gets its picture once it is scaled.
  await expect.poll(() => prompt().locator('[data-token] img').count()).toBe(9);

  const drawn = await prompt().evaluate(async () => {
    const changes: string[] = [];
    const note = ({ type, target }: MutationRecord) =>
      changes.push(`${type} ${target.textContent?.slice(-4)}`);
    const observer = new MutationObserver((records) => records.forEach(note));
    // Watches the whole page, so a redrawn chip would add an entry to the two expected below: the
    // text that grew and the counter.
    observer.observe(document.body, { subtree: true, childList: true, characterData: true });
    document.execCommand('insertText', false, '字');
    await new Promise(requestAnimationFrame);
    return changes;
  });
  expect(drawn).toEqual(['characterData 长长长字', 'characterData 5000']);
});
