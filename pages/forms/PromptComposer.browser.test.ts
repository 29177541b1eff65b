import { readFileSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { AxeResults } from 'axe-core';
import { type Browser, type CDPSession, chromium, type Locator, type Page } from 'playwright-core';
import { build, type PreviewServer, preview } from 'vite';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { findChromium } from '../../desktop/chromium/findChromium';
import { projectRoot } from '../../scripts/projectRoot.mjs';

// Runs the composer's development page in a real browser, which carets and input methods need.

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const root = join(projectRoot, 'pages');
const outDir = join(projectRoot, '.cache', `composer-${process.pid}`);
const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

let server: PreviewServer;
let browser: Browser;
let page: Page;
let protocol: CDPSession;
let composer: Locator;
let prompt: Locator;

beforeAll(async () => {
  const input = join(root, 'forms/kit/index.html');
  const configFile = join(projectRoot, 'vite.config.ts');
  await build({ root, configFile, logLevel: 'warn', build: { outDir, rolldownOptions: { input } } });
  server = await preview({ root, build: { outDir }, preview: { port: 0, host: '127.0.0.1' } });
  browser = await chromium.launch({ executablePath: findChromium() });
});

afterAll(async () => {
  await browser?.close();
  await server?.close();
  rmSync(outDir, { recursive: true, force: true });
});

beforeEach(async () => {
  await page?.context().close();
  const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  page = await context.newPage();
  protocol = await context.newCDPSession(page);
  await page.goto(new URL('forms/kit/', server.resolvedUrls?.local[0]).href);
  composer = page.getByRole('complementary', { name: '图片生成' });
  prompt = composer.getByRole('textbox', { name: '生成提示词' });
});

const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
const addPictures = (...names: string[]) =>
  composer
    .locator('input[type=file]')
    .setInputFiles(names.map((name) => join(root, 'public/showcase/v6', `${name}.jpg`)));

/** The text of the prompt with its chips in brackets and the caret as "|". */
const written = () =>
  prompt.evaluate((editor) => {
    const textOf = (nodes: Iterable<Node>): string =>
      [...nodes]
        .map((node) => {
          const token = node instanceof HTMLElement && node.dataset.token;
          return token ? token.replace('参考图:', '') : (node.textContent ?? '');
        })
        .join('');
    const { focusNode, focusOffset } = getSelection() ?? {};
    if (!focusNode || document.activeElement !== editor) return textOf(editor.childNodes);
    const range = new Range();
    range.selectNodeContents(editor);
    range.setEnd(focusNode, focusOffset ?? 0);
    const before = textOf(range.cloneContents().childNodes);
    return `${before}|${textOf(editor.childNodes).slice(before.length)}`;
  });
const length = () => composer.getByText(/^\d+\/5000$/).textContent();

const compose = (text: string) =>
  protocol.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
const commit = (text: string) => protocol.send('Input.insertText', { text });

test('menu and chips show small copies of the photos', async () => {
  await addPictures('mug');
  await prompt.click();
  await page.keyboard.type('@');
  const widthIn = (place: Locator) => () =>
    place.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(widthIn(page.getByRole('option', { name: '商品图1' }))).toBe(320);
  await press('Enter');
  expect(await widthIn(prompt.locator('[data-token]'))()).toBe(320);
});

test('characters that are being composed belong to the input method', async () => {
  await addPictures('mug');
  await prompt.click();
  await page.keyboard.type('把@');
  await press('Enter');
  await compose('fang');
  // The page re-renders meanwhile.
  await composer
    .getByRole('button', { name: '增加生成张数' })
    .evaluate((button: HTMLElement) => button.click());
  await compose('fangzai');
  await expect.poll(written).toBe('把 [商品图1]fangzai|');
  expect(await length()).toBe('12/5000');

  // The input method consumes the Enter; the page sees only a processed key.
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 };
  await protocol.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...enter });
  await commit('放在');
  await protocol.send('Input.dispatchKeyEvent', { type: 'keyUp', ...enter });
  await expect.poll(written).toBe('把 [商品图1]放在|');
  expect(await length()).toBe('14/5000');
  expect(await composer.locator('output').count()).toBe(0);

  await press('Control+z');
  expect(await written()).toBe('把 [商品图1]|');
  await press('Control+Shift+z');
  expect(await written()).toBe('把 [商品图1]放在|');
});

test('what is composed while the page changes the text names the same pictures, or gives way when taken back', async () => {
  await addPictures('mug', 'lamp');
  await prompt.click();
  await page.keyboard.type('把@');
  await press('ArrowDown', 'Enter');
  /** Leaves the focus where it is. */
  const click = (name: string) =>
    composer.getByRole('button', { name }).evaluate((button: HTMLElement) => button.click());
  await compose('fang');
  await click('删除商品图1');
  await commit('放在');
  await expect.poll(written).toBe('把 [商品图1]放在|');
  await press('ArrowLeft', 'ArrowLeft');
  await compose('shou');
  await compose('');
  await expect.poll(written).toBe('把 [商品图1]|放在');
  await press('Control+z');
  expect(await written()).toBe('把 [商品图1]|');

  await compose('fang');
  await click('清空');
  await compose('');
  await expect.poll(written).toBe('|');
});

test('where a composition over selected text is taken back, writing goes on in its place', async () => {
  await addPictures('mug');
  await prompt.click();
  await page.keyboard.type('把@');
  await press('Enter');
  await page.keyboard.type('放放');
  await press('ArrowLeft', 'ArrowLeft', 'Shift+ArrowRight');
  await compose('bai');
  await compose('');
  await expect.poll(written).toBe('把 [商品图1]|放');
  await commit('摆');
  await expect.poll(written).toBe('把 [商品图1]摆|放');
});

test('a double click on delete removes one picture', async () => {
  await addPictures('mug', 'lamp', 'leaf');
  await composer.getByRole('button', { name: '删除商品图1' }).dblclick({ delay: 50 });
  expect(await composer.getByRole('button', { name: /^删除商品图/ }).count()).toBe(2);
});

test('the text follows its pictures, and so do its earlier steps', async () => {
  await addPictures('mug', 'lamp', 'leaf');
  await prompt.click();
  await page.keyboard.type('A@');
  await press('Enter');
  await page.keyboard.type(' B@');
  await press('ArrowUp', 'Enter');
  expect(await written()).toBe('A [商品图1] B [商品图3]|');

  await composer.getByRole('button', { name: '引用商品图3' }).focus();
  await press('Alt+ArrowLeft', 'Alt+ArrowLeft');
  expect(await written()).toBe('A [商品图2] B [商品图1]');
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel);
  expect(await focused()).toBe('引用商品图1');

  const tiles = composer.locator('[draggable=true]');
  const position = { x: 30, y: 28 };
  await tiles.nth(0).dragTo(tiles.nth(2), { sourcePosition: position, targetPosition: position });
  expect(await written()).toBe('A [商品图1] B [商品图3]');

  await composer.getByRole('button', { name: '删除商品图1' }).focus();
  await press('Enter');
  await page.getByRole('button', { name: '确认删除' }).click();
  expect(await written()).toBe('A  B [商品图2]');
  expect(await focused()).toBe('引用商品图1');

  await prompt.focus();
  await press('Control+z', 'Control+z', 'Control+Shift+z', 'Control+Shift+z');
  expect(await written()).toBe('A  B [商品图2]|');
});

test('a chip is one character for the keyboard, and its cross removes it and no other', async () => {
  await addPictures('mug');
  await prompt.click();
  for (let chip = 0; chip < 3; chip += 1) {
    await page.keyboard.type('@');
    await press('Enter');
  }
  expect(await written()).toBe('[商品图1] [商品图1] [商品图1]|');
  await press('ArrowLeft', 'ArrowLeft', 'Backspace');
  expect(await written()).toBe('[商品图1] | [商品图1]');
  await page.keyboard.type('左');
  await press('Home');
  await page.keyboard.type('前');
  await press('Enter');
  expect(await written()).toBe('前\n|[商品图1] 左 [商品图1]');
  await press('ArrowRight', 'ArrowLeft');
  await compose('xia');
  await commit('下');
  await expect.poll(written).toBe('前\n下|[商品图1] 左 [商品图1]');
  await press('Backspace');

  await prompt.getByTitle('移除引用').nth(1).click();
  expect(await written()).toBe('前\n|[商品图1] 左 ');
  await press('Control+a', 'Control+x', 'Control+v', 'Control+v');
  expect(await written()).toBe('前\n[商品图1] 左 前\n[商品图1] 左 |');

  await press('Control+Home', 'Shift+ArrowDown', 'Shift+ArrowRight');
  await prompt.locator('[data-selected]').dragTo(prompt, { targetPosition: { x: 300, y: 60 } });
  expect(await prompt.locator('[data-token]').count()).toBe(2);
});

test('a paste is plain text within the cap, and a full prompt keeps the caret where one types', async () => {
  await prompt.click();
  await page.evaluate(async () => {
    const text = (type: string, content: string) => new Blob([content], { type });
    const canvas = new OffscreenCanvas(8, 8);
    canvas.getContext('2d');
    // As spreadsheets copy their cells.
    const item = {
      'text/html': text('text/html', '<b>粗</b>'),
      'text/plain': text('text/plain', '长'.repeat(6000)),
      'image/png': await canvas.convertToBlob(),
    };
    await navigator.clipboard.write([new ClipboardItem(item)]);
  });
  await press('Control+v');
  expect([await prompt.locator('b').count(), await length()]).toEqual([0, '5000/5000']);
  expect(await composer.getByText('0/9 参考图').count()).toBe(1);
  await press('Control+Home');
  await page.keyboard.type('ab');
  await compose('zhong');
  await commit('中');
  await expect.poll(written).toBe(`ab中|${'长'.repeat(4997)}`);
  await press('Enter', 'Enter', 'Enter', 'Enter', 'Enter');
  expect(await written()).toBe(`ab中\n\n\n|${'长'.repeat(4994)}`);
});

test('a copied picture becomes a reference picture, wherever it is pasted', async () => {
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(8, 8);
    canvas.getContext('2d');
    // As Finder copies a file.
    const name = new Blob(['mug.png'], { type: 'text/plain' });
    const item = { 'text/plain': name, 'image/png': await canvas.convertToBlob() };
    await navigator.clipboard.write([new ClipboardItem(item)]);
  });
  await prompt.click();
  await page.keyboard.type('放在');
  await press('Control+v');
  await composer.getByText('@商品图1', { exact: true }).waitFor();
  await composer.getByRole('button', { name: '选择图片来源' }).focus();
  await press('Control+v');
  await composer.getByText('@商品图2', { exact: true }).waitFor();
  await prompt.click();
  expect(await written()).toBe('放在|');
});

test('typing draws one text and its length, never the pictures', async () => {
  await addPictures('mug', 'lamp', 'leaf');
  await prompt.click();
  await page.keyboard.type('@');
  // Small copies that arrive later would be drawn during the typing.
  await expect.poll(() => page.getByRole('option').locator('img').count()).toBe(3);
  await press('Enter');
  await page.keyboard.type('放');
  const changes = await composer.evaluateHandle((element) => {
    const seen: string[] = [];
    const note = ({ type, target }: MutationRecord) => seen.push(`${type} ${target.textContent}`);
    new MutationObserver((records) => records.forEach(note)).observe(element, {
      subtree: true,
      childList: true,
      characterData: true,
    });
    return seen;
  });
  await page.keyboard.type('在');
  expect(await changes.jsonValue()).toEqual(['characterData 放在', 'characterData 12']);
});

test('the large editor shares text, steps and caret; Escape closes one thing at a time', async () => {
  await addPictures('mug');
  await prompt.click();
  await page.keyboard.type('一二[参考图:商品图1]');
  expect(await prompt.locator('[data-token]').count()).toBe(0);
  await press('Home', 'ArrowRight');
  await composer.getByRole('button', { name: '展开' }).click();
  const dialog = page.getByRole('dialog', { name: '展开编辑提示词' });
  const large = dialog.getByRole('textbox', { name: '完整生成提示词' });
  expect(await large.locator('[data-token]').count()).toBe(1);
  await page.waitForFunction(() => document.activeElement?.ariaLabel === '完整生成提示词');
  await page.keyboard.type('@');
  await page.getByRole('option', { name: '商品图1' }).waitFor();
  await press('Escape');
  expect(await page.getByRole('option').count()).toBe(0);
  await press('Control+z', 'Escape');
  await dialog.waitFor({ state: 'detached' });
  expect(await written()).toBe('一二[商品图1]');
});

test('pictures of the library come within the free places, or not at all', async () => {
  await addPictures('mug', 'lamp', 'leaf', 'mug', 'lamp', 'leaf', 'mug');
  await composer.getByRole('button', { name: '选择图片来源' }).click();
  await page.getByRole('button', { name: '从本地资产库选择' }).click();
  for (const name of ['图片生成-1', '护手霜套装.jpg', '墨绿马克杯_晨光.jpg']) {
    await page.getByRole('button', { name: `选择 ${name}` }).click();
  }
  await page.getByRole('alert').getByText('本次最多选择 2 张图片').waitFor();
  await page.getByRole('button', { name: '确认选择' }).click();
  await composer.getByText('9/9 参考图').waitFor();
  await addPictures('hero');
  await composer.getByText('最多上传 9 张参考图。').waitFor();
  expect(await composer.locator('[draggable=true]').count()).toBe(9);
});

test('nothing is kept from people who see or point badly', async () => {
  await addPictures('mug');
  await prompt.click();
  await page.keyboard.type('把@');
  await press('Enter');
  await page.keyboard.type('放在@');
  await page.evaluate(axe);
  const { violations } = await page.evaluate(() =>
    (globalThis as unknown as { axe: { run(): Promise<AxeResults> } }).axe.run(),
  );
  expect(violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))).toEqual([]);
});
