/*
 * Lists what a walk through the client orders, page by page, by the labels and buttons that a user
 * sees. The walk opens the `entry` of a step, awaits its `order` and goes straight on to the next,
 * so several orders can be in the making at once. Only after the last one does it look for the
 * saved files that `files` describes. An order whose result must be seen on its own page therefore
 * waits for it before it returns.
 */
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import type { drive } from '../../tests/client/drive';
import { servicePicture, showcase } from './sampleLibrary';

type Driver = ReturnType<typeof drive> & { page: Page };

/**
 * `order` starts with its page already open. A step without `files` is done when `order` returns,
 * and nothing is checked for it afterwards.
 */
interface WalkStep {
  /** The entry of the navigation. */
  entry: string;
  /** Fills in the page and orders something. The walk goes on while that is made. */
  order(driver: Driver): Promise<void>;
  /** The files that the order brings. */
  files?: { count: number; pattern: RegExp };
}

/**
 * The match is exact because some labels begin with others: `商品名` would otherwise also find
 * `商品名称`.
 */
const field = ({ inPage }: Driver, label: string) => inPage().getByLabel(label, { exact: true });
/**
 * `folder` goes into the expression as it is, so it may hold regular expression syntax.
 * `result/(?!.*商品套图)` uses this to leave out the files of the image set, which another step
 * counts. The count is the least number of files, not an exact one.
 */
const pictures = (count: number, folder: string) => ({
  count,
  pattern: new RegExp(`${folder}.*\\.(jpg|png|webp)$`),
});

/**
 * Makes the order for a copywriting page. The pages that use it share their field labels and
 * differ in the button. No file is expected, so the order itself waits for the text.
 */
const writeCopy = (generate: string) => async (driver: Driver) => {
  await field(driver, '商品名称').fill('陶瓷马克杯');
  await field(driver, '核心卖点').fill('釉面温润\n把手好握');
  await driver.button(generate).click();
  await field(driver, '正文文案').waitFor();
};

export const steps: WalkStep[] = [
  {
    entry: '图片生成',
    async order({ page, button, chooseFiles }) {
      await page.getByRole('textbox', { name: '生成提示词' }).click();
      await chooseFiles([showcase('w-bottle.jpg')]);
      // The `@` is typed with real key presses to bring up the list of pictures. The rest of the
      // sentence is inserted in one go after the chosen mention.
      await page.keyboard.type('把@');
      await page.getByRole('option', { name: '商品图1' }).click();
      await page.keyboard.insertText('的精华瓶放在石膏圆台上，清晨的窗光从左侧斜射进来。');
      // Three clicks raise the number from one to four, the count of files expected below.
      for (let count = 1; count < 4; count += 1) await button('增加生成张数').click();
      await button('立即生成图片').click();
    },
    files: pictures(4, 'multi_image'),
  },
  {
    entry: '白底图',
    async order({ button, chooseFiles }) {
      await chooseFiles(['mug.jpg', 'lamp.jpg', 'product-a.jpg'].map(showcase));
      await button('开始生成').click();
    },
    files: pictures(3, 'white'),
  },
  {
    entry: 'SKU 图片生成',
    async order(driver) {
      await field(driver, '商品图').setInputFiles(showcase('w-tumbler.jpg'));
      await field(driver, '两支装').check();
      await driver.button(/生成 SKU 图$/).click();
    },
    files: pictures(2, 'sku_image'),
  },
  {
    entry: '买家秀生成',
    async order(driver) {
      await field(driver, '商品图').setInputFiles(showcase('w-tumbler.jpg'));
      await field(driver, '商品名称').fill('吸管随行杯');
      await field(driver, '母图清晰度').selectOption('1K');
      await driver.button('生成 4 张买家秀').click();
    },
    files: pictures(4, 'buyer_show/'),
  },
  {
    entry: '商品套图',
    async order({ button, chooseFiles, inPage }) {
      await inPage().getByLabel('套图类型').getByText('主图套图').click();
      await chooseFiles(['w-bottle.jpg', 'leaf.jpg'].map(showcase), 1);
      // The button to remove the second picture shows that both have arrived, so the analysis does
      // not start with one.
      await button('删除@图片2').waitFor();
      await button('分析商品图').click();
      // The set is ordered only after the analysis has succeeded.
      await inPage().getByText('分析成功', { exact: true }).first().waitFor();
      await button('生成套图').click();
    },
    files: pictures(4, '商品套图_'),
  },
  {
    entry: '模特换姿',
    async order({ button, inPage }) {
      // The page takes no WebP.
      const buffer = await sharp(servicePicture('poses/model-stand')).jpeg().toBuffer();
      // The converted picture is handed over from memory, so it needs a name and a type of its
      // own.
      await inPage('input[type=file]')
        .first()
        .setInputFiles([{ name: '模特.jpg', mimeType: 'image/jpeg', buffer }]);
      await button(/^打开姿势库/).click();
      // Three poses bring three results, which is why the wait below looks for the third message,
      // `nth(2)`.
      for (const pose of ['侧身迈步', '双手叉腰', '抬手抚发']) await button(`${pose}，选择姿势`).click();
      await button('确认选择').click();
      await button('立即生成').click();
      // This page follows its tasks only while it is shown.
      await inPage().getByText('已自动保存 1 张图片').nth(2).waitFor();
    },
    files: pictures(3, 'result/(?!.*商品套图)'),
  },
  {
    entry: '批量换装',
    async order(driver) {
      // The button has one of two texts, depending on what is already chosen. Either shows that
      // the page is ready for files.
      await driver.button(/^(开始生成|添加服装和底图)/).waitFor();
      await field(driver, '本地批量添加衣服').setInputFiles(
        ['garment-knit', 'garment-blazer'].map(servicePicture),
      );
      // Both garments must be counted before the model is added. Two garments on one model make
      // the two pictures that the button names.
      await field(driver, '换装参考图').getByText('已选 2 张').waitFor();
      await field(driver, '本地批量添加模特').setInputFiles(servicePicture('poses/model-stand'));
      await driver.button('开始生成（2 张）').click();
    },
    files: pictures(2, 'outfit'),
  },
  {
    entry: '姿势参考生图',
    async order(driver) {
      const { button, inPage, page } = driver;
      // The label alone may find something other than the input, and files can be set only on an
      // input.
      const chooser = (label: string) => field(driver, label).and(inPage('input'));
      await button('添加模特和服装后开始生成').waitFor();
      await chooser('上传模特图').setInputFiles(servicePicture('poses/model-stand'));
      // This button appears in place of the upload once the model picture is in.
      await button('替换模特图').waitFor();
      await chooser('上传服装图').setInputFiles(['garment-knit', 'garment-blazer'].map(servicePicture));
      await button('绑定姿势库').click();
      // The poses must have loaded before all of them can be used.
      await page.getByLabel('姿势库预览').getByRole('button').first().waitFor();
      await button('使用全部姿势').click();
      await inPage('textarea').fill('上身图宽松一点，光线自然。');
      await button('开始生成 · 2 张').click();
    },
    files: pictures(2, 'pose_generation'),
  },
  { entry: '小红书笔记生成', order: writeCopy('生成小红书文案') },
  { entry: '抖音图文生成', order: writeCopy('生成抖音文案') },
  {
    entry: '一键商品素材包',
    async order(driver) {
      await driver.chooseFiles([showcase('mug.jpg')]);
      await field(driver, '商品名').fill('陶瓷马克杯');
      await driver.inPage().getByRole('tab', { name: '执行' }).click();
      await driver.button('开始生成').click();
    },
    files: { count: 1, pattern: /report\.txt$/ },
  },
  {
    entry: '买家秀批量',
    async order(driver) {
      await field(driver, '母图清晰度').selectOption('1K');
      await driver.chooseFiles(['mug.jpg', 'lamp.jpg'].map(showcase));
      // One type is entered for the batch, and the button then copies it into the tasks that have
      // none.
      await field(driver, '批量商品类型').fill('家居');
      await driver.button('填入空白商品类型').click();
      await driver.button('开始生成 2 个任务').click();
    },
    files: pictures(8, 'buyer_show_batch_'),
  },
  {
    entry: '详情页批量',
    async order({ button, chooseFiles }) {
      await chooseFiles([showcase('garment-oat.jpg')]);
      await button('开始批量生成').click();
      // Starting the batch brings up a notice, which is closed so that it does not cover the next
      // page.
      await button('知道了').click();
    },
    files: pictures(9, '/batch/'),
  },
];
