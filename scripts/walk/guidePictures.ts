/*
 * Makes the pictures of the manual and of the project's docs from a client that runs with sample
 * results. `takeGuidePictures` photographs the sign-in page first, then has `orderOnEveryPage`
 * sign in and fill the client with work, and `photographPages` goes from page to page. A guide
 * picture is drawn densely in a fixed window and saved as PNG, while a docs picture shows the
 * whole client in its own window and becomes WebP. The order of the pages matters, since some show
 * what was ordered or typed shortly before.
 */
import { join } from 'node:path';
import sharp, { type Sharp } from 'sharp';
import { drive } from '../../tests/client/drive';
import { launchClient, type TestClient } from '../../tests/client/launchClient';
import { projectRoot } from '../projectRoot.mjs';
import { showcase } from './sampleLibrary';
import { settle } from './settle';
import { orderOnEveryPage } from './walk';

/** The work area of the smallest window, so that its texts can be read at the width of the guide. */
const GUIDE_WINDOW = { width: 1100, height: 720 };
/**
 * Pixels of a finished picture. A capture of the whole window at 1.5 pixels per point has 1650 by
 * 1080; it would shrink to 1338 by 876, with bands of the background above and below.
 */
const GUIDE_SIZE = { width: 1338, height: 957 };

/**
 * `contain` keeps the whole capture and never crops it, whatever the shape of the photographed
 * element. The palette limits the PNG to 256 colours, and the dithering softens the steps between
 * them.
 */
const saveForGuide = (picture: Sharp, file: string) =>
  picture
    .resize({ ...GUIDE_SIZE, fit: 'contain', background: '#ececea' })
    .png({ palette: true, dither: 0.6 })
    .toFile(join(projectRoot, 'pages/public/manual', file));

/** Draws the page as on a dense display, in a window of this size or in its own. */
async function drawDensely<Result>(
  { page }: TestClient,
  size: { width: number; height: number },
  use: () => Promise<Result>,
): Promise<Result> {
  const devtools = await page.context().newCDPSession(page);
  // A width and height of 0 leave the window's own size in force and change only the density, as
  // for the sign-in page.
  await devtools.send('Emulation.setDeviceMetricsOverride', {
    ...size,
    deviceScaleFactor: 1.5,
    mobile: false,
  });
  // The picture has to be taken inside `use`, because the page goes back to its usual density
  // right after it.
  const result = await use();
  await devtools.send('Emulation.clearDeviceMetricsOverride');
  await devtools.detach();
  return result;
}

/** Shows a usual home folder in place of the temporary one that the client was started with. */
const renameHome = ({ page, home }: TestClient): Promise<void> =>
  page.evaluate((temporary) => {
    // Only the data of text nodes changes, so elements and their listeners stay. Attributes and
    // the values of inputs are not touched.
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode as Text;
      if (text.data.includes(temporary)) text.data = text.data.replace(temporary, '/Users/qinghe');
    }
  }, home);

export async function takeGuidePictures(): Promise<void> {
  const client = await launchClient({ serviceOptions: ['--samples'] });
  try {
    await settle(client.page);
    // This must come before the orders, which sign in and so leave this page.
    const signIn = await drawDensely(client, { width: 0, height: 0 }, () => client.page.screenshot());
    await saveForGuide(sharp(signIn), 'samples/main_result_1.png');
    await orderOnEveryPage(client);
    await photographPages(client);
  } finally {
    await client.close();
  }
}

async function photographPages(client: TestClient): Promise<void> {
  const { page } = client;
  const { button, chooseFiles, inPage, openPage } = drive(() => client);
  const field = (label: string) => inPage().getByLabel(label, { exact: true }).first();
  async function photograph(selector: string): Promise<Sharp> {
    // With the pointer in the corner and nothing focused, no hover effect or caret gets into the
    // picture. The home folder is renamed last, since a page that still redraws could bring the
    // temporary path back.
    await page.mouse.move(0, 0);
    await page.evaluate(() => (document.activeElement as HTMLElement | null)?.blur());
    await settle(page);
    await renameHome(client);
    return sharp(await page.locator(selector).screenshot({ animations: 'disabled' }));
  }
  // `photograph` runs within the dense drawing, so it also waits for the page to settle in the
  // changed window.
  const forGuide = async (file: string) =>
    saveForGuide(await drawDensely(client, GUIDE_WINDOW, () => photograph('main')), file);
  const forReadme = async (name: string) =>
    (await photograph('#root')).webp({ quality: 78 }).toFile(join(projectRoot, 'docs', `${name}.webp`));

  await openPage('白底图');
  await forGuide('screenshots/05_white_factory.png');
  await openPage('详情页批量');
  await forGuide('screenshots/06_batch_task.png');
  await openPage('模板库');
  await button(/^主图模板/).click();
  await button('查看模板内容与适用工作区').first().click();
  await forGuide('screenshots/07_template_library.png');

  await openPage('国内视频批量');
  await chooseFiles([showcase('w-tumbler.jpg')]);
  await field('视频任务 01').fill('镜头绕随行杯半圈后缓慢推近，停在杯盖的细节上。');
  await field('视频任务 02').fill('沙滩上，一只手拿起随行杯，海浪在背景里虚化。');
  await forGuide('samples/poster_result.png');

  await openPage('商品套图');
  await forGuide('screenshots/03_product_main.png');

  await openPage('图片生成');
  await field('图片比例').selectOption('3:4');
  await field('生成张数').selectOption('8');
  await button('立即生成图片').click();
  // `nth` counts from zero, so this waits for the twelfth picture: the walk ordered four on this
  // page, and eight are added here.
  await inPage('article img').nth(11).waitFor();
  await openPage('历史记录');
  await forGuide('screenshots/08_history_results.png');
  await openPage('工作台首页');
  await forReadme('home-page');
  await openPage('商品套图');
  await forReadme('image-set');
  // By now its cards show the saved files, which they load anew.
  await openPage('图片生成');
  await forReadme('image-page');
  await openPage('创作画布');
  await button(/^打开画布/)
    .first()
    .click();
  // The canvas is photographed only once the preview of a node is there.
  await page.getByRole('img', { name: '画布节点预览' }).first().waitFor();
  await forReadme('canvas');
}
