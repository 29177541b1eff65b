/*
 * Takes one template through creation, update and deletion, repeating calls as a client would
 * after a lost reply.
 */
import { expect, test } from 'vitest';
import { Clock } from '../state/Clock';
import { Templates } from './Templates';

const body = { client_template_id: 'c1', business_mode: 'domestic', group: 'main', name: '晨光' };

test('a creation and a deletion can be repeated, an update needs the current revision', () => {
  const templates = new Templates(new Clock());
  const { id } = templates.create(1, body);
  expect(templates.create(1, body).id).toBe(id);
  expect(templates.update(1, id, { name: '改名', revision: 1 })).toMatchObject({ name: '改名', revision: 2 });
  // The update before raised the revision to 2, so 1 is now outdated.
  expect(() => templates.update(1, id, { name: '过时', revision: 1 })).toThrow('templateOutdated');
  // Account 2 does not own the template, so it looks unknown.
  expect(() => templates.delete(2, id)).toThrow('unknownRecord');
  templates.delete(1, id);
  templates.delete(1, id);
  expect(templates.list(1)).toEqual([]);
});
