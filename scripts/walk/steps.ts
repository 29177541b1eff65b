import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { TestClient } from '../../tests/client/launchClient';
import { signIn } from '../../tests/client/signIn';
import { projectRoot } from '../projectRoot.mjs';

export interface WalkStep {
  /** What is done, in a few words: it names the screenshot too. */
  name: string;
  run(client: TestClient): Promise<void>;
}

export const steps: WalkStep[] = [
  {
    name: 'the window opens',
    run: ({ page }) => page.locator('#root > *').first().waitFor(),
  },
  { name: 'the user signs in and chooses a folder', run: signIn },
  {
    name: 'two pictures are ordered with a reference picture',
    async run({ page }) {
      await page.getByRole('button', { name: '图片生成', exact: true }).first().click();
      const prompt = page.getByRole('textbox', { name: '生成提示词' });
      await prompt.click();
      const reference = join(projectRoot, 'pages/public/showcase/v6/product-lead.jpg');
      await page.locator('input[type=file]').first().setInputFiles(reference);
      await page.keyboard.type('把@');
      await page.getByRole('option', { name: '商品图1' }).click();
      await page.keyboard.insertText('放在石膏圆台上，清晨的窗光从左侧斜射进来。');
      await page.getByRole('button', { name: '增加生成张数' }).click();
      const form = page.getByRole('region', { name: '图片生成设置' });
      await form.getByText(/^[\d.]+ 点$/).waitFor();
      await page.getByRole('button', { name: '立即生成图片' }).click();
      await page
        .getByRole('article', { name: '图片生成' })
        .getByText(/^\d+%$/)
        .waitFor();
    },
  },
  {
    name: 'both are files and cards',
    async run({ page, home }) {
      const cards = page.getByRole('article', { name: '图片生成' });
      await cards.nth(1).getByRole('img').waitFor({ timeout: 120_000 });
      await page.waitForFunction(() =>
        [...document.querySelectorAll<HTMLImageElement>('article img')].every(
          (image) => image.naturalWidth > 0,
        ),
      );
      const files = readdirSync(join(home, 'Pictures/domestic/multi_image'));
      if (files.length !== 2) throw new Error(`Two pictures should be saved, not ${files.length}.`);
    },
  },
  {
    name: 'the asset library holds them beside an imported photo',
    async run({ page, user }) {
      await page.locator('summary', { hasText: '素材管理' }).click();
      await page.getByRole('button', { name: '资产库', exact: true }).click();
      user.willChoose(join(projectRoot, 'pages/public/showcase/v6/mug.jpg'));
      await page.getByRole('button', { name: '导入资产' }).click();
      await page.getByText('资产 · 3 项', { exact: true }).waitFor();
      await page.waitForFunction(() => {
        const pictures = document.querySelectorAll<HTMLImageElement>('ul[aria-label="资产"] img');
        return pictures.length === 3 && [...pictures].every((picture) => picture.naturalWidth > 0);
      });
    },
  },
];
