/*
 * Checks that a path two missing levels deep leads back to the temporary folder, and that an
 * existing folder comes back unchanged.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { existingFolder } from './existingFolder';

test('a dialog begins above a folder that doesn’t exist yet', async () => {
  expect(await existingFolder(join(tmpdir(), '还没有', '的目录'))).toBe(tmpdir());
  expect(await existingFolder(tmpdir())).toBe(tmpdir());
});
