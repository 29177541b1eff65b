import type { SavedImageResult } from '../../contracts/bridge/resultChannels';
import { errorCode } from '../files/errorCode';

export type SaveStage = NonNullable<SavedImageResult['stage']>;

const ownCodes = ['asset_too_large', 'download_timeout', 'unsupported_asset'];

const reasonsByCode: Record<string, string> = {
  EACCES: '目录没有写入权限，请重新选择目录',
  EPERM: '目录没有写入权限，请重新选择目录',
  EROFS: '目录没有写入权限，请重新选择目录',
  ENOSPC: '磁盘空间不足',
  asset_too_large: '资源超过 512 MB 保存上限',
  download_timeout: '保存下载超时，可重新保存，无需重新生成',
};

const reasonsByStage: Record<SaveStage, string> = {
  directory: '无法创建保存目录',
  download: '资源下载失败，可重新保存',
  read: '资源读取失败或格式不支持',
  write: '本地文件写入失败',
};

/** What the system says of a folder whose drive was pulled out meanwhile. */
const goneCodes = ['ENOENT', 'EIO'];

/** A download also fails when its file can't be written. Only the system's codes are in capitals. */
function reasonOf(code: string, stage: SaveStage): string {
  const isWriting = stage === 'write' || (stage === 'download' && /^[A-Z]/.test(code));
  const failed = isWriting ? (goneCodes.includes(code) ? 'directory' : 'write') : stage;
  return reasonsByCode[code] ?? reasonsByStage[failed];
}

/** One result's entry when it could not be saved: a code for the program, a reason for the user. */
export function saveFailure(index: number, stage: SaveStage, error: unknown): SavedImageResult {
  const code = codeOf(error, stage);
  return {
    index,
    ok: false,
    path: '',
    error: `第 ${index + 1} 个结果：${reasonOf(code, stage)}`,
    errorCode: code === 'download_failed' && isUnreachable(error) ? 'unreachable' : code,
    stage,
  };
}

/**
 * The cause is a broken connection, such as ENOTFOUND. There is none when the service has answered. While a router has no
 * connection, it may answer every name with its own address, or lead to its own page.
 */
const isUnreachable = (error: unknown): boolean =>
  error instanceof Error && (errorCode(error.cause) !== '' || errorCode(error) === 'address_not_public');

function codeOf(error: unknown, stage: SaveStage): string {
  const code = errorCode(error);
  if (/^[A-Z][A-Z0-9_]{1,31}$/.test(code) || ownCodes.includes(code)) return code;
  const message = error instanceof Error ? error.message : '';
  if (/超时|timeout|aborted/i.test(message)) return 'download_timeout';
  return message.includes('超过') ? 'asset_too_large' : `${stage}_failed`;
}
