import { beforeEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { submitTemplateLock } from './submitTemplateLock';
import {
  readTemplateLock,
  setTemplateLibraryPassword,
  setTemplateLibraryUnlocked,
  templateLibraryLocked,
} from './templateLock';

const session = { access_token: 'own', actor_user_id: 1 };
const serviceThatKnows = (actor_user_id: number, success = true) => ({
  login: vi.fn(async () => ({ access_token: 'temporary', actor_user_id })),
  logout: vi.fn(async () => ({ success })),
});
const recovery = {
  login_username: '13800000001',
  login_password: 'login',
  template_password: 'second',
  template_password_confirm: 'second',
};

beforeEach(async () => {
  openTestPage();
  beginAccountScope(session);
  await setTemplateLibraryPassword(' 123456 ');
  setTemplateLibraryUnlocked(false);
});

test('a stored lock opens only to its password, with or without blanks around it', async () => {
  const hash = '2db0b9423e0ea80b60ecabb9c7ac68e1efb473c564f127dd258de5fabc4e78b8';
  surroundings.storage.setItem('orvx.template.lock.v1:account:actor-1', JSON.stringify({ salt: 'ab', hash }));
  const login = { client: serviceThatKnows(1), session };
  await expect(submitTemplateLock('unlock', { template_password: '123457' }, login)).rejects.toThrow(
    '密码错误',
  );
  expect(templateLibraryLocked()).toBe(true);
  await submitTemplateLock('unlock', { template_password: '123456  ' }, login);
  expect(templateLibraryLocked()).toBe(false);
});

test.each([
  ['验证账号与当前模板锁所属账号不一致', serviceThatKnows(2), {}, 1],
  ['临时验证会话退出失败', serviceThatKnows(1, false), {}, 1],
  [
    '模板库密码至少 6 位',
    serviceThatKnows(1),
    { template_password: '12345', template_password_confirm: '12345' },
    1,
  ],
  ['两次模板库密码不一致', serviceThatKnows(1), { template_password_confirm: 'other' }, 0],
  ['请填写登录账号和登录密码', serviceThatKnows(1), { login_username: '' }, 0],
])('recovery ends with %s and leaves the lock as it was', async (message, client, changes, logouts) => {
  const lock = readTemplateLock();
  await expect(
    submitTemplateLock('recover', { ...recovery, ...changes }, { client, session }),
  ).rejects.toThrow(message);
  expect([readTemplateLock(), templateLibraryLocked()]).toEqual([lock, true]);
  expect(client.logout.mock.calls).toEqual(Array(logouts).fill(['temporary']));
});
