import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { recordText } from '../../../contracts/values/fieldText';
import { currentAccountScope, isCurrentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { readStoredJson } from '../../base/readStoredJson';
import { bytesToHex, sha256Hex } from '../../base/sha256Hex';
import { surroundings } from '../../base/surroundings';
import { writeVerified } from '../../base/writeVerified';

/** The password of an account's template library on this computer. Only screens consult it; the store does not. */
interface TemplateLockRecord {
  accountScope: string;
  salt: string;
  /** SHA-256 of "<salt>:<trimmed password>". */
  hash: string;
  updatedAt: string;
}

const templateLockStorageKey = 'orvx.template.lock.v1';
const templateUnlockSessionKey = 'orvx.template.unlocked.v1';
export const TEMPLATE_LOCK_CHANGE_EVENT = 'orvx-template-lock-change';
const MIN_PASSWORD_LENGTH = 6;

const randomSalt = (): string => bytesToHex(crypto.getRandomValues(new Uint8Array(16)));

const hashPassword = (salt: string, password: string) =>
  sha256Hex(new TextEncoder().encode(`${salt}:${password.trim()}`));

export function readTemplateLock(): TemplateLockRecord | undefined {
  const stored = readStoredJson(scopedStorageKey(templateLockStorageKey));
  const text = (name: keyof TemplateLockRecord) => recordText(stored, [name]);
  const [salt, hash] = [text('salt'), text('hash')];
  if (!salt || !hash) return undefined;
  return { accountScope: text('accountScope'), salt, hash, updatedAt: text('updatedAt') };
}

const templateLibraryUnlocked = (): boolean =>
  surroundings.windowStorage.getItem(scopedStorageKey(templateUnlockSessionKey)) === 'true';

export const templateLibraryLocked = (): boolean =>
  readTemplateLock() !== undefined && !templateLibraryUnlocked();

export function setTemplateLibraryUnlocked(unlocked: boolean): void {
  const key = scopedStorageKey(templateUnlockSessionKey);
  if (unlocked) surroundings.windowStorage.setItem(key, 'true');
  else surroundings.windowStorage.removeItem(key);
  surroundings.events.dispatchEvent(new Event(TEMPLATE_LOCK_CHANGE_EVENT));
}

/** Sets or replaces the lock, and unlocks this window. */
export async function setTemplateLibraryPassword(password: string): Promise<void> {
  const scope = currentAccountScope();
  if (!scope.accountScope) throw new UserRefusal('请先登录当前账号');
  if (password.trim().length < MIN_PASSWORD_LENGTH) throw new UserRefusal('模板库密码至少 6 位');
  const salt = randomSalt();
  const hash = await hashPassword(salt, password);
  if (!isCurrentAccountScope(scope)) return;
  const updatedAt = isoNow();
  const lock: TemplateLockRecord = { accountScope: scope.accountScope, salt, hash, updatedAt };
  writeVerified(
    scopedStorageKey(templateLockStorageKey),
    JSON.stringify(lock),
    '本机存储空间不足，密码锁未能保存',
  );
  setTemplateLibraryUnlocked(true);
}

/** Without a lock, any password passes. */
export async function verifyTemplateLockPassword(password: string): Promise<boolean> {
  const lock = readTemplateLock();
  return !lock || (await hashPassword(lock.salt, password)) === lock.hash;
}
