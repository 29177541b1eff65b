import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { asPlainObject } from '../../../contracts/values/records';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { getDeviceId } from '../../api/rememberedLogin';
import { accountScopeOf, currentAccountScope } from '../../base/accountScope';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import type { FieldTexts } from '../../forms/formDrafts';
import {
  readTemplateLock,
  setTemplateLibraryPassword,
  setTemplateLibraryUnlocked,
  verifyTemplateLockPassword,
} from './templateLock';

export type TemplateLockMode = 'idle' | 'unlock' | 'setup' | 'recover';

type LoginClient = Pick<ApiClient, 'login' | 'logout'>;

/** Confirms a login password by a temporary login. Its own device id keeps it from replacing the user's session. */
async function verifyAccountPassword(
  client: LoginClient,
  username: string,
  password: string,
  deviceId: string,
) {
  if (!deviceId.trim()) throw new UserRefusal('设备标识不可为空');
  const login = await client.login({ username, password, device_id: `orvx-template-verify-${deviceId}` });
  const { success } = asPlainObject(await client.logout(login.access_token));
  if (success !== true) throw new UserRefusal('临时验证会话退出失败，请稍后重试');
  return { actor_user_id: login.actor_user_id };
}

function newPassword({ template_password = '', template_password_confirm }: FieldTexts): string {
  if (template_password !== template_password_confirm) throw new UserRefusal('两次模板库密码不一致');
  return template_password;
}

async function unlock(password: string): Promise<string> {
  const isCurrent = makeScopeGuard();
  const isRight = await verifyTemplateLockPassword(password);
  if (!isCurrent()) return '';
  if (!isRight) throw new UserRefusal('模板库密码错误');
  setTemplateLibraryUnlocked(true);
  return '模板库已解锁';
}

async function recover(client: LoginClient, session: AccountSession, fields: FieldTexts): Promise<string> {
  const isCurrent = makeScopeGuard();
  const { accountScope } = currentAccountScope();
  const owner = readTemplateLock()?.accountScope || accountScope;
  if (!accountScope || accountScopeOf(session) !== accountScope || owner !== accountScope)
    throw new UserRefusal('请使用模板锁所属账号登录后重试');
  const { login_username: username, login_password: loginPassword } = fields;
  if (!username || !loginPassword) throw new UserRefusal('请填写登录账号和登录密码');
  const password = newPassword(fields);
  const verified = await verifyAccountPassword(client, username, loginPassword, getDeviceId());
  if (!isCurrent()) return '';
  if (accountScopeOf(verified) !== owner) throw new UserRefusal('验证账号与当前模板锁所属账号不一致');
  await setTemplateLibraryPassword(password);
  return isCurrent() ? '模板库密码已重置' : '';
}

/** Runs one of the lock's forms. Resolves to the confirmation, which is empty after a change of account. */
export async function submitTemplateLock(
  mode: Exclude<TemplateLockMode, 'idle'>,
  fields: FieldTexts,
  { client, session }: { client: LoginClient; session: AccountSession },
): Promise<string> {
  if (mode === 'unlock') return unlock(fields.template_password ?? '');
  if (mode === 'recover') return recover(client, session, fields);
  await setTemplateLibraryPassword(newPassword(fields));
  return '模板库密码锁已设置';
}
