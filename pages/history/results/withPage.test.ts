import { expect, test } from 'vitest';
import { withPage } from './withPage';

const records = (text: string) => [...text].map((task_id) => ({ task_id }));

test.each([
  ['the first page', '', 'cba', 0, 'cba'],
  ['a new record at the front', 'cba', 'dcb', 0, 'dcba'],
  ['only new records, with others between', 'cba', 'gfe', 0, 'gfe'],
  ['the next page', 'fed', 'cba', 3, 'fedcba'],
  ['the next page after a new record moved it back', 'fed', 'dcb', 3, 'fedcb'],
])('%s', (_, list, page, offset, expected) => {
  expect(withPage(records(list), records(page), offset)).toEqual(records(expected));
});
