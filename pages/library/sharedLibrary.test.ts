// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';

const listLocalAssets = vi.fn();
const library = (count: number) => ({
  items: Array.from({ length: count }, (_, place) => ({ id: `a${place}`, name: `图 ${place}` })),
  root: '/library',
});

/** As a page that has just been opened. */
async function newPage() {
  vi.resetModules();
  return import('./sharedLibrary');
}

beforeEach(() => {
  localStorage.clear();
  vi.stubGlobal('orvanta', { listLocalAssets });
});

test('a large library begins with what it last showed, a small one is read at once', async () => {
  listLocalAssets.mockResolvedValue(library(5000));
  const first = await newPage();
  expect(first.sharedLibrary()).toMatchObject({ items: [], isPart: true });
  await first.readLibrary();
  expect(first.sharedLibrary()).toMatchObject({ root: '/library', isPart: false });

  const second = await newPage();
  expect(second.sharedLibrary()).toMatchObject({ isPart: true });
  expect(second.sharedLibrary().items[0]).toMatchObject({ name: '图 0' });
  listLocalAssets.mockResolvedValue(library(5));
  await second.readLibrary();
  expect((await newPage()).sharedLibrary().items).toEqual([]);
});

test('an answer that comes late brings nothing back that is gone', async () => {
  const { changeLibrary, readLibrary, sharedLibrary } = await newPage();
  let answerLate = (_: unknown) => {};
  listLocalAssets.mockReturnValueOnce(
    new Promise((resolve) => {
      answerLate = resolve;
    }),
  );
  const early = readLibrary();
  listLocalAssets.mockResolvedValue(library(2));
  const last = readLibrary();
  changeLibrary((items) => items.filter(({ id }) => id !== 'a0'));
  await last;
  answerLate(library(3));
  await early;
  expect(sharedLibrary().items.map(({ id }) => id)).toEqual(['a1']);
});
