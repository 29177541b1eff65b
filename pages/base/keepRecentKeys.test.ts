import { expect, test } from 'vitest';
import { keepRecentKeys } from './keepRecentKeys';
import type { PageStorage } from './surroundings';

test('removes the least recently written keys of the family, and no others', () => {
  const values = new Map([['other:a', '1']]);
  const storage: PageStorage = {
    getItem: (key) => values.get(key) ?? null,
    setItem: (key, value) => void values.set(key, value),
    removeItem: (key) => void values.delete(key),
    key: () => null,
  };
  for (const id of 'abac') {
    storage.setItem(`family:${id}`, '1');
    keepRecentKeys('family:', id, 2, storage);
  }
  expect([...values.keys()].sort()).toEqual(['family:a', 'family:c', 'orvx.recent:family:', 'other:a']);
});
