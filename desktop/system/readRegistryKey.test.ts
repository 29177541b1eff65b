/*
 * Checks the parser with a written-out export on any platform, and the whole way through `reg`
 * with a real key on Windows.
 */
import { execFileSync } from 'node:child_process';
import { expect, onTestFinished, test } from 'vitest';
import { parseRegistryExport, readRegistryKey } from './readRegistryKey';

test('an export gives plain and expandable values with Chinese intact', () => {
  // The expandable value continues on a second line, and the subkey repeats `Personal`, which
  // would replace the first value if subkeys were read.
  const lines = [
    '\ufeffWindows Registry Editor Version 5.00',
    '',
    '[HKEY_CURRENT_USER\\Folders]',
    '"Personal"="D:\\\\我的文档"',
    '"My Pictures"=hex(2):25,00,48,00,25,00,5c,00,\\',
    '  fe,56,47,72,00,00',
    '',
    '[HKEY_CURRENT_USER\\Folders\\Backup]',
    '"Personal"="C:\\\\old"',
  ];
  expect(Object.fromEntries(parseRegistryExport(lines.join('\r\n')))).toEqual({
    Personal: 'D:\\我的文档',
    'My Pictures': '%H%\\图片',
  });
});

test.runIf(process.platform === 'win32')('a Chinese pictures folder is read from the real registry', () => {
  // The process number keeps simultaneous test runs apart.
  const key = `HKCU\\Software\\RegistryTest${process.pid}`;
  const reg = (...argv: string[]) => void execFileSync('reg', [...argv, '/f'], { stdio: 'ignore' });
  const folder = '%USERPROFILE%\\OneDrive\\图片';
  reg('add', key, '/v', 'My Pictures', '/t', 'REG_EXPAND_SZ', '/d', folder);
  // Registered before the check, so that the key is removed even if that fails.
  onTestFinished(() => reg('delete', key));
  expect(readRegistryKey(key).get('My Pictures')).toBe(folder);
});
