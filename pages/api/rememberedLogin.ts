import { asPlainObject } from '../../contracts/values/records';
import { randomUuid } from '../base/requestIds';
import { pageWide, surroundings } from '../base/surroundings';
import { writeIfRoom } from '../base/writeIfRoom';

const deviceIdStorageKey = 'orvx.device.id.v1';
const rememberedLoginStorageKey = 'orvx.remembered.login.v1';

/** Stable for this run, even when it can't be stored. */
const newDeviceId = pageWide(() => `orvx-${randomUuid()}`);

/** This computer's id, which the service counts devices by. */
export function getDeviceId(): string {
  const stored = surroundings.storage.getItem(deviceIdStorageKey);
  if (stored) return stored;
  const id = newDeviceId();
  writeIfRoom(deviceIdStorageKey, id);
  return id;
}

/**
 * Page storage holds the name only; the password stays with the host, behind `orvanta.readRememberedLogin`.
 * A record that holds anything else is cleaned at once.
 */
export function loadRememberedLogin(): { username: string; password: '' } {
  try {
    const stored = surroundings.storage.getItem(rememberedLoginStorageKey) ?? '{}';
    const { username } = asPlainObject(JSON.parse(stored));
    const name = typeof username === 'string' ? username : '';
    if (stored !== JSON.stringify({ username: name })) storeName(name);
    return { username: name, password: '' };
  } catch {
    return { username: '', password: '' };
  }
}

const storeName = (username: string): boolean =>
  writeIfRoom(rememberedLoginStorageKey, JSON.stringify({ username }));

export function saveRememberedLogin(username: string, password: string): void {
  storeName(username);
  // Signing in never waits for this, nor fails because of it.
  if (password) globalThis.orvanta?.saveRememberedLogin({ username, password }).catch(() => {});
}

export function clearRememberedLogin(): void {
  surroundings.storage.removeItem(rememberedLoginStorageKey);
  globalThis.orvanta?.clearRememberedLogin().catch(() => {});
}
