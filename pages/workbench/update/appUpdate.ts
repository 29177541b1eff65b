/*
 * Decides whether an announced release is offered to the user, and remembers the one that was
 * skipped. The version is read from either spelling of its field and compared part by part with
 * the client's own. A newer release is offered unless its version text equals the stored skip, and
 * a force flag overrides that skip.
 */
import { contentFieldText, recordText } from '../../../contracts/values/fieldText';
import { parseLooseBoolean } from '../../../contracts/values/parseLooseBoolean';
import type { AppVersionInfo } from '../../api/calls/appVersion';
import { clientVersion } from '../../api/clientVersion';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';

const updateSkippedVersionStorageKey = 'orvx.update.skipped_version.v1';

export const updateLatestVersion = (info: AppVersionInfo): string =>
  recordText(info, ['latestVersion', 'latest_version']);

export const updateDownloadUrl = (info: AppVersionInfo): string =>
  recordText(info, ['downloadUrl', 'download_url']);

export const updateForceFlag = (info: AppVersionInfo): boolean =>
  parseLooseBoolean(info.forceUpdate, false) || parseLooseBoolean(info.force_update, false);

/**
 * Each part keeps its leading digits, so "V2.10-beta" gives [2, 10]. A part without any becomes 0,
 * never NaN, which would spoil the comparison.
 */
const versionParts = (version: string): number[] =>
  version
    .replace(/^v/i, '')
    .split('.')
    .map((part) => Number(part.replace(/\D.*/s, '')));

function isNewerVersion(version: string, other: string): boolean {
  const a = versionParts(version);
  const b = versionParts(other);
  for (let index = 0; index < Math.max(a.length, b.length); index += 1) {
    // A missing part counts as 0, so 2.3 equals 2.3.0. The first difference decides: 2.1.999 is
    // older than 2.2.37.
    const difference = (a[index] ?? 0) - (b[index] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  return false;
}

const hasAppUpdate = (info: AppVersionInfo): boolean =>
  isNewerVersion(updateLatestVersion(info), clientVersion);

/**
 * Compares texts, not numbers: a skip of 2.3.0 covers neither 2.3.1 nor 2.3.0.0.
 */
const isSkipped = (info: AppVersionInfo): boolean =>
  surroundings.storage.getItem(updateSkippedVersionStorageKey) === updateLatestVersion(info);

export const shouldShowAppUpdate = (info: AppVersionInfo): boolean =>
  hasAppUpdate(info) && (updateForceFlag(info) || !isSkipped(info));

export function skipAppUpdate(info: AppVersionInfo): void {
  writeIfRoom(updateSkippedVersionStorageKey, updateLatestVersion(info));
}

export function updateSizeText({ size }: AppVersionInfo): string {
  const bytes = Number(size);
  // 52428800 bytes read as 50.0 MB; a size that is no positive number is shown below as the text
  // it came as.
  if (Number.isFinite(bytes) && bytes > 0) return `安装包约 ${(bytes / 1024 / 1024).toFixed(1)} MB`;
  return size && contentFieldText(size) ? `安装包大小：${contentFieldText(size)}` : '';
}
