// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { beginAccountScope } from '../base/accountScope';
import { writeVerified } from '../base/writeVerified';
import { normalizeExternalUrl, openExternalLink } from './openExternalLink';
import {
  claimOutputDirs,
  defaultOutputDir,
  defaultOutputRootChangeEvent,
  initialOutputDir,
  joinPath,
  rememberDefaultOutputRoot,
  rememberedOutputDir,
  rememberOutputDir,
} from './outputFolders';
import {
  clearRememberedLogin,
  getDeviceId,
  loadRememberedLogin,
  saveRememberedLogin,
} from './rememberedLogin';

beforeEach(() => localStorage.clear());
// Two tests put a `localStorage` without `clear` in place; unless it is removed here, the next
// `beforeEach` would throw.
afterEach(() => vi.unstubAllGlobals());

const LOGIN_KEY = 'orvx.remembered.login.v1';

test('the computer keeps its id', () => {
  expect(getDeviceId()).toMatch(/^orvx-[0-9a-f-]{36}$/);
  expect(getDeviceId()).toBe(getDeviceId());
});

test('a password never stays in page storage', () => {
  // The stored text differs from `{"username":"a"}`, and that difference is what makes loading
  // rewrite the record with the name only.
  localStorage.setItem(LOGIN_KEY, '{"username":"a","password":"secret"}');
  expect(loadRememberedLogin()).toEqual({ username: 'a', password: '' });
  expect(localStorage.getItem(LOGIN_KEY)).toBe('{"username":"a"}');
  localStorage.setItem(LOGIN_KEY, 'x');
  expect(loadRememberedLogin()).toEqual({ username: '', password: '' });

  // Saving doesn't wait for the host and swallows its rejection. Without that catch, this host
  // would leave an unhandled rejection, which fails a vitest run.
  const host = {
    saveRememberedLogin: vi.fn(() => Promise.reject(new Error('no keyring'))),
    clearRememberedLogin: vi.fn(() => Promise.resolve()),
  };
  vi.stubGlobal('orvanta', host);
  // An empty password stores the name but skips the host, so the calls below hold one entry for
  // two saves.
  saveRememberedLogin('b', '');
  saveRememberedLogin('b', 'secret');
  expect(host.saveRememberedLogin.mock.calls).toEqual([[{ username: 'b', password: 'secret' }]]);
  expect(localStorage.getItem(LOGIN_KEY)).toBe('{"username":"b"}');
  clearRememberedLogin();
  expect(localStorage.getItem(LOGIN_KEY)).toBeNull();
  expect(host.clearRememberedLogin).toHaveBeenCalledOnce();
});

// The root decides the separator, so `b/` ends as `\b` under a Windows folder, and blank parts add
// nothing. `D:\` must keep its backslash, since `D:` alone means the current folder on that drive.
test.each([
  [['D:\\生成结果\\', '\\a\\', '', 'b/'], 'D:\\生成结果\\a\\b'],
  [['D:\\', ''], 'D:\\'],
  [['\\\\nas\\share', 'a'], '\\\\nas\\share\\a'],
  [['/home/me/图片/', '/a', 'b'], '/home/me/图片/a/b'],
])('%j is joined to %s', (parts, path) => {
  expect(joinPath(...parts)).toBe(path);
});

test('a chosen folder counts until another root is chosen', () => {
  const changed = vi.fn();
  window.addEventListener(defaultOutputRootChangeEvent, changed);
  expect(initialOutputDir('poster', 'domestic')).toBe('');
  rememberDefaultOutputRoot(' /out ');
  expect(initialOutputDir('videoBatch', 'crossBorder')).toBe('/out/cross_border/video_batch');
  rememberOutputDir('poster', 'domestic', ' /mine ');
  // A blank choice must leave `/mine` in place.
  rememberOutputDir('poster', 'domestic', ' ');
  expect(initialOutputDir('poster', 'domestic')).toBe('/mine');
  expect(rememberedOutputDir('poster', 'crossBorder')).toBe('');
  // A new root outranks the folders chosen before it: poster moves from `/mine` to
  // `/new/domestic/poster`.
  rememberDefaultOutputRoot('/new');
  expect(initialOutputDir('poster', 'domestic')).toBe('/new/domestic/poster');
  expect(defaultOutputDir('ai_director', 'domestic', 'D:\\x')).toBe('D:\\x\\domestic\\result');
  expect(changed).toHaveBeenCalledTimes(2);
});

test('a folder chosen on a page belongs to its account; one of an earlier version goes to the next account', () => {
  localStorage.setItem('orvx.output.dirs.v1', '{"domestic:white":"/earlier"}');
  // The scope is switched before claiming, because the record without an owner goes to the account
  // in scope at that moment.
  const foldersOf = (actor_user_id: number) => {
    beginAccountScope({ actor_user_id });
    claimOutputDirs();
    return ['white', 'poster'].map((page) => rememberedOutputDir(page, 'domestic'));
  };
  expect(foldersOf(1)).toEqual(['/earlier', '']);
  rememberOutputDir('poster', 'domestic', '/mine');
  expect(foldersOf(2)).toEqual(['', '']);
  // Set while account 2 is in scope, this root leaves the folders of account 1 alone.
  rememberDefaultOutputRoot('/new');
  expect(foldersOf(1)).toEqual(['/earlier', '/mine']);
});

test('while storage is full, the device keeps one id and a new default folder changes nothing', () => {
  const removeItem = vi.fn();
  vi.stubGlobal('localStorage', {
    // Nothing can be read back, so equal ids can come only from the one kept in memory.
    getItem: () => null,
    removeItem,
    setItem: () => {
      throw new Error('QuotaExceededError');
    },
  });
  expect(getDeviceId()).toBe(getDeviceId());
  expect(() => rememberDefaultOutputRoot('/out')).toThrow('本地存储空间不足');
  expect(removeItem).not.toHaveBeenCalled();
  // These two calls need no expectation: a full storage must not make them throw, and a throw
  // would fail the test.
  saveRememberedLogin('b', '');
  rememberOutputDir('white', 'domestic', '/mine');
});

test('a write that cannot be read back aborts the next step', () => {
  writeVerified('k', 'v', '未保存');
  expect(localStorage.getItem('k')).toBe('v');
  // This storage accepts the write silently but returns another value, so the error has to come
  // from comparing what is read back.
  vi.stubGlobal('localStorage', { setItem: () => {}, getItem: () => 'other' });
  expect(() => writeVerified('k', 'v', '未保存')).toThrow('未保存');
});

test('links may be relative to the service', async () => {
  expect(normalizeExternalUrl(' /help/page ', 'https://service.test')).toBe('https://service.test/help/page');
  expect(normalizeExternalUrl('https://other.test/a')).toBe('https://other.test/a');
  await expect(openExternalLink(' ')).rejects.toThrow('链接地址无效');
});
