import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { RememberedLogin } from '../../contracts/bridge/cloudChannels';
import { asPlainObject } from '../../contracts/values/records';
import type { HostContext } from '../bridge/HostContext';
import { replaceFile } from '../files/replaceFile';

const rememberedLoginPath = (host: HostContext): string => join(host.userData, 'remembered_login_v1.json');

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/** The login that the user asked to be remembered. Without the system's protection only its name comes back. */
export async function readRememberedLogin(host: HostContext): Promise<RememberedLogin> {
  const { secrets } = host.desktop;
  try {
    const stored = asPlainObject(JSON.parse(await readFile(rememberedLoginPath(host), 'utf8')));
    const username = textOf(stored.username);
    const password = textOf(stored.password);
    if (!username || !password || !(await secrets.available())) return { username, password: '' };
    return { username, password: await secrets.decrypt(Buffer.from(password, 'base64')) };
  } catch {
    return { username: '', password: '' };
  }
}

/** When the system can't encrypt the password, nothing is stored and an earlier login is removed. */
export async function saveRememberedLogin(host: HostContext, login: RememberedLogin): Promise<{ ok: true }> {
  const { secrets } = host.desktop;
  const username = textOf(login?.username).trim();
  const password = textOf(login?.password);
  if (!username || !password || !(await secrets.available())) return clearRememberedLogin(host);
  const hidden = Buffer.from(await secrets.encrypt(password)).toString('base64');
  await replaceFile(rememberedLoginPath(host), JSON.stringify({ username, password: hidden }));
  return { ok: true };
}

export async function clearRememberedLogin(host: HostContext): Promise<{ ok: true }> {
  await rm(rememberedLoginPath(host), { force: true }).catch(() => {});
  return { ok: true };
}
