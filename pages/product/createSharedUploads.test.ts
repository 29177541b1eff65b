import { beforeEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../api/testing/openTestPage';
import { beginAccountScope } from '../base/accountScope';
import { createSharedUploads } from './createSharedUploads';

const upload = vi.hoisted(() => vi.fn());
vi.mock('../api/uploads/uploads', () => ({ uploadFiles: upload }));

beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  upload.mockReset();
});

const photos = ['a', 'b', 'c', 'd', 'e'].map((name) => new File([name], `${name}.jpg`));

test('each photo is uploaded once, four at a time, and none after a change of account', async () => {
  const ends: (() => void)[] = [];
  upload.mockImplementation(
    (_api, [file]: File[]) => new Promise((done) => ends.push(() => done([`https://x/${file?.name}`]))),
  );
  const shared = createSharedUploads({} as never);
  const urls = Promise.allSettled([...photos, ...photos].map((photo) => shared(photo, 'product')));
  await vi.waitFor(() => expect(upload).toHaveBeenCalledTimes(4));
  expect(await Promise.race([shared(photos[0] as File, 'product'), 'waiting'])).toBe('waiting');
  beginAccountScope({ actor_user_id: 2 });
  for (const end of ends) end();
  expect((await urls).every(({ status }) => status === 'rejected')).toBe(true);
  expect(upload).toHaveBeenCalledTimes(4);
});
