import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { RememberedLogin } from '../../contracts/bridge/cloudChannels';
import { asPlainObject } from '../../contracts/values/records';
import { retryWhileHeld } from '../../desktop/system/retryWhileHeld';
import type { HostContext } from '../bridge/HostContext';
import { queuePerKey, replaceFile } from '../files/replaceFile';

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Runs in order, so that a login that was just forgotten is neither read nor written again. */
const withLoginFile = <Result>(
  host: HostContext,
  step: (path: string) => Promise<Result>,
): Promise<Result> => {
  const path = join(host.userData, 'remembered_login_v1.json');
  return queuePerKey(path, () => step(path));
};

async function removeLogin(path: string): Promise<{ ok: true }> {
  await retryWhileHeld(() => rm(path, { force: true })).catch(() => {});
  return { ok: true };
}

/** The login that the user asked to be remembered. Without the system's protection only its name comes back. */
export const readRememberedLogin = (host: HostContext): Promise<RememberedLogin> =>
  withLoginFile(host, async (path) => {
    const { secrets } = host.desktop;
    try {
      const stored = asPlainObject(JSON.parse(await retryWhileHeld(() => readFile(path, 'utf8'))));
      const username = textOf(stored.username);
      const password = textOf(stored.password);
      if (!username || !password || !(await secrets.available())) return { username, password: '' };
      return { username, password: await secrets.decrypt(Buffer.from(password, 'base64')) };
    } catch {
      return { username: '', password: '' };
    }
  });

/** When the system can't encrypt the password, nothing is stored and an earlier login is removed. */
export const saveRememberedLogin = (host: HostContext, login: RememberedLogin): Promise<{ ok: true }> =>
  withLoginFile(host, async (path) => {
    const { secrets } = host.desktop;
    const username = textOf(login?.username).trim();
    const password = textOf(login?.password);
    if (!username || !password || !(await secrets.available())) return removeLogin(path);
    const hidden = Buffer.from(await secrets.encrypt(password)).toString('base64');
    await replaceFile(path, JSON.stringify({ username, password: hidden }));
    return { ok: true };
  });

/** Resolves once a login that is still being stored or forgotten is on the disk. */
export const rememberedLoginStored = (host: HostContext): Promise<void> =>
  withLoginFile(host, async () => {});

export const clearRememberedLogin = (host: HostContext): Promise<{ ok: true }> =>
  withLoginFile(host, removeLogin);
