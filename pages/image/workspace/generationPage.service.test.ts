import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { practicePages } from '../../../tests/practicePages';
import { memoryStorage } from '../../api/testing/openTestPage';
import { type GenerationOrder, noMaterials } from './GenerationOrder';
import { GenerationRuns } from './GenerationRuns';

const practice = practicePages();

test('another output folder, or the same photo chosen again, makes no new order while a reply is missing', async () => {
  await practice.order('requestLost');
  const { api, account } = practice.openPage(memoryStorage());
  const runs = new GenerationRuns(api, account.actor_user_id, 'product', 'domestic');
  const press = async (folder: string, prompt = '石台') => {
    const order: GenerationOrder = {
      page: 'product',
      businessMode: 'domestic',
      title: '四图生成',
      detailCount: 9,
      model: 'image_nanoBanana2',
      prompt,
      params: { param_output_dir_输出目录: folder },
      files: {
        ...noMaterials,
        product: [new File(['GIF89a'], 'cup.png', { type: 'image/png', lastModified: 1 })],
      },
      outputDir: folder,
      session: account,
    };
    await runs.run(order);
    // Longer than a double click.
    await wait(60);
    return (await practice.submissions()).requests;
  };
  expect(await press('/one')).toBe(1);
  expect(await press('/two')).toBe(1);
  expect(runs.getState()).toMatchObject({ step: 'refused', message: '正在确认原请求是否送达' });
  expect(await press('/two', '木桌')).toBe(2);
});
