import { expect, test } from 'vitest';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import type { LegacyPageApi } from '../../tasks/legacy/legacyPageRequest';
import {
  pageTasks,
  patchGenerationTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import { whileOrdered } from '../../tasks/records/orderedPictures';
import { aTask } from '../../tasks/testing/aTask';
import { noMessage } from '../../ui/Tone';
import { type OrderRunner, PictureBatch } from './PictureBatch';

const place = ['white', 'domestic'] as const;
const runner = { busy: false, pending: [] } as unknown as OrderRunner;

test('a page that is opened anew does not order what is still being sent, although storage was too full for records', async () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const sent: string[][] = [];
  const routes = {
    legacy: (photos: string[]) => whileOrdered(place, photos, () => new Promise<[]>(() => sent.push(photos))),
    v2: async () => [],
  };
  const press = (...photos: string[]) => {
    const page = new PictureBatch<string>({} as LegacyPageApi, ...place, '正在生成');
    const form = { sources: photos, keys: photos, isV2: false, outputDir: '/out' };
    void page.press(form, page.read(form, []).next, routes, runner);
    return page.getState().message.text;
  };
  press('a', 'b');
  expect(press('a', 'b')).toBe('正在生成');
  press('a', 'b', 'c');
  expect(sent).toEqual([['a', 'b'], ['c']]);
});

test('a form whose rows are all being made says so only until they are', async () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const details = { pictureKey: 'a' };
  upsertGenerationTask(aTask({ id: 'a', page: 'white', taskId: 'a', status: '生成中', details }));
  const page = new PictureBatch<string>({} as LegacyPageApi, ...place, '正在生成');
  const form = { sources: [], keys: [], shownKeys: ['a'], isEmpty: false, isV2: false, outputDir: '/out' };
  const said = () => page.getState().message.text;
  await page.press(form, page.read(form, []).next, { legacy: async () => [], v2: async () => [] }, runner);
  patchGenerationTask('a', { status: '生成完成' });
  expect(said()).toBe('正在生成');
  patchGenerationTask('a', { status: '已完成' });
  expect(said()).toBe('');
});

test('once the form has changed, a press says nothing more about the earlier one', async () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const page = new PictureBatch<string>({} as LegacyPageApi, ...place, '正在生成');
  const form = { sources: ['a'], keys: ['a'], isV2: false, outputDir: '/out' };
  const refuse = async () => {
    page.formChanged();
    throw new UserRefusal('图片无法读取');
  };
  await page.press(form, page.read(form, []).next, { legacy: refuse, v2: async () => [] }, runner);
  expect(page.getState()).toEqual({ pressed: null, message: noMessage });
});

test('while the form is open, its pictures stay in the task list, however many others are made', async () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const page = new PictureBatch<string>({} as LegacyPageApi, ...place, '正在生成');
  const leave = page.start();
  const form = { sources: ['a'], keys: ['a'], isV2: false, outputDir: '/out' };
  const routes = { legacy: async () => [], v2: async () => [] };
  await page.press(form, page.read(form, []).next, routes, runner);
  const task = { page: 'white', status: '生成失败' } as const;
  upsertGenerationTask(aTask({ ...task, id: 'a', taskId: 'a', details: { pictureKey: 'a' } }));
  const makeOthers = () => {
    for (let count = 0; count < 130; count += 1)
      upsertGenerationTask(aTask({ ...task, id: `other ${count}`, taskId: 'other' }));
  };
  const isListed = () => pageTasks(...place).some(({ id }) => id === 'a');
  makeOthers();
  expect(isListed()).toBe(true);
  leave();
  makeOthers();
  expect(isListed()).toBe(false);
});
