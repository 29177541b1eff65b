import { contentFieldText } from '../../../contracts/values/fieldText';
import { asPlainObject } from '../../../contracts/values/records';

/** The newest release, as the service announces it. Its other fields come under several names. */
export interface AppVersionInfo {
  [field: string]: unknown;
  /** 64 lower-case hexadecimal digits, or empty. */
  sha256: string;
}

export function normalizeSha256(digest: unknown): string {
  const text = contentFieldText(digest).toLowerCase();
  return /^[0-9a-f]{64}$/.test(text) ? text : '';
}

export function normalizeAppVersionInfo(reply: unknown): AppVersionInfo {
  const info = asPlainObject(reply);
  return { ...info, sha256: normalizeSha256(info.sha256) };
}
