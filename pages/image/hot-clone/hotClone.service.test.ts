import { expect, test } from 'vitest';
import { practicePages } from '../../../tests/practicePages';
import { memoryStorage } from '../../api/testing/openTestPage';
import { PictureBatch } from '../../forms/batch/PictureBatch';
import { pageTasks } from '../../tasks/records/generationTaskStore';
import { type CloneForm, cloneKey, firstCloneForm } from './cloneOrder';
import { sendClones } from './sendClones';

const practice = practicePages();
const file = (name: string) => new File(['GIF89a', name], name, { type: 'image/png', lastModified: 1 });
const product = file('own.png');
const cards = () => pageTasks('hot_clone', 'domestic');

test('Vessa 3.0 ignores the keep options, and a replaced reference is the only new copy', async () => {
  await practice.order('taskFailed');
  const { api, host } = practice.openPage(memoryStorage());
  const batch = new PictureBatch<File>(api, 'hot_clone', 'domestic', '');
  const leave = batch.start();
  const press = (names: string[], changes: Partial<CloneForm> = {}) => {
    const form = { ...firstCloneForm, ...changes };
    const sources = names.map(file);
    const keys = sources.map((reference) => cloneKey(form, product, reference));
    const filled = { sources, keys, isV2: false, outputDir: '/out' };
    const { next } = batch.read(filled, []);
    const order = { ...form, title: '爆款复刻', product, outputDir: '/out', operator: '', orderedAt: '' };
    const legacy = (references: File[]) => sendClones(api, { ...order, references });
    const idle = async () => undefined;
    const runner = { busy: false, pending: [], beginQuote: idle, recoverPending: idle, cancelReplaced: idle };
    void batch.press(filled, next, { legacy, v2: async () => [] }, runner);
    return next.note;
  };

  press(['a.png', 'b.png', 'c.png']);
  await expect.poll(() => batch.getState().pressed).toBe(null);
  await expect.poll(() => host.files).toHaveLength(2);
  const failed = () => cards().find(({ status, details }) => status === '生成失败' && details?.pictureKey);
  await expect.poll(failed).toBeTruthy();
  const kept = ['a.png', 'b.png', 'c.png'].filter(
    (name) => failed()?.details?.pictureKey !== cloneKey(firstCloneForm, product, file(name)),
  );
  const second = press([...kept, 'd.png'], { keepsPose: false, keepsMood: false, resolution: '2K' });
  expect(second).toBe('本次只生成 1 张，其余 2 张不重复生成');
  await expect.poll(() => host.files).toHaveLength(3);
  expect(await practice.submissions()).toMatchObject({ requests: 4 });
  leave();
});
