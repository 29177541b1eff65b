/*
 * Calls the product package channels of a test host and checks the real files they leave: default
 * folder, cleaned names, replacement on a second write, and refused paths.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testHost } from '../bridge/testing/testHost';
import { registerResultChannels } from './registerResultChannels';

it('writes a package repeatedly, and only inside its own folder', async () => {
  const host = testHost();
  registerResultChannels(host);
  // A blank parent and an empty name select the default root and the default package name.
  const prepare = () =>
    host.call(channels.productPackagePrepareDirectory, { parentDir: ' ', folderName: '' });
  const { outputDir } = await prepare();
  expect(outputDir).toBe(join(host.desktop.folders.path('pictures'), 'Orvanta', '商品素材包'));
  const write = (relativePath: string, content: string) =>
    host.call(channels.productPackageWriteFiles, { outputDir, files: [{ relativePath, content }] });

  // The backslash divides folders, while `:` and `?` become underscores within a name.
  const { written } = await write('报告\\a:b?.txt', '旧');
  expect(written).toEqual([join(outputDir, '报告', 'a_b_.txt')]);
  await write('报告/a:b?.txt', '新');
  expect(readFileSync(written[0] ?? '', 'utf8')).toBe('新');
  expect(readdirSync(join(outputDir, '报告'))).toEqual(['a_b_.txt']);
  // The first two leave no name, `/etc/x` is absolute, and the others contain `..`.
  for (const path of ['', ' / ', '../x', 'a/../../x', '/etc/x', 'a\\..\\x']) {
    await expect(write(path, 'x')).rejects.toThrow('写入文件路径不合法');
  }
  expect(await prepare()).toEqual({ ok: true, outputDir });
});
