import { expect, test } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import type { LegacyPageApi } from '../../tasks/legacy/legacyPageRequest';
import { whileOrdered } from '../../tasks/records/orderedPictures';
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
