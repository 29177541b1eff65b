/*
 * Runs the template channels against real files in a test host's user data folder. The cases cover
 * concurrent changes, restoring from the backup copy, and account names that must not become a
 * folder.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testCloudHost } from './testing/testService';

const scope = 'actor-7';
const [a, b, c] = [{ id: 'a' }, { id: 'b', client_template_id: 'B' }, { id: 'c', note: '中' }];

test('templates are stored per account and survive concurrent changes', async () => {
  const host = testCloudHost();
  expect(await host.call(channels.replaceTemplates, [b], scope)).toEqual([b]);
  await Promise.all([a, c].map((template) => host.call(channels.saveTemplate, template, scope)));
  // Each save puts its template in front, in the order of the calls: [b], then [a, b], then [c, a,
  // b].
  expect(await host.call(channels.listTemplates, scope)).toEqual([c, a, b]);
  expect(await host.call(channels.listTemplates, 'actor-8')).toEqual([]);
  // The store and its backup; a temporary file left behind would be a third.
  expect(await readdir(join(host.userData, 'accounts', scope))).toHaveLength(2);

  expect(await host.call(channels.deleteTemplate, '', scope)).toEqual([c, a, b]);
  // "B" matches only the client_template_id; the id "b" differs in case.
  expect(await host.call(channels.deleteTemplate, 'B', scope)).toEqual([c, a]);
});

test('a damaged file is restored from its copy, an empty list is none', async () => {
  const host = testCloudHost();
  const path = join(host.userData, 'accounts', scope, 'saved_templates_v2.json');
  await host.call(channels.replaceTemplates, [a], scope);
  await writeFile(path, '  ');
  expect(await host.call(channels.listTemplates, scope)).toEqual([a]);
  expect(await readFile(path, 'utf8')).toBe(JSON.stringify([a], null, 2));

  // An empty list is valid JSON, so the backup, which still holds a template, must not come back.
  await writeFile(path, '[]');
  expect(await host.call(channels.listTemplates, scope)).toEqual([]);
});

// Zero, a leading zero, 21 digits where 20 are allowed, a climbing path, a letter, and a number
// instead of a string.
test.each(['actor-0', 'actor-07', `actor-${'1'.repeat(21)}`, 'actor-1/../..', 'actor-x', 7])(
  'the account %s has no folder',
  async (wrong) => {
    const host = testCloudHost();
    await expect(host.call(channels.replaceTemplates, [a], wrong as string)).rejects.toThrow(
      'invalid_account_scope：请先登录正确账号',
    );
    // Creates the folder in case it is missing, so that it can be listed and shown to be empty.
    await mkdir(host.userData, { recursive: true });
    expect(await readdir(host.userData)).toEqual([]);
  },
);
