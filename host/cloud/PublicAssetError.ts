const messages: Record<string, string> = {
  invalid_url: '下载地址不合法',
  https_required: '下载地址必须使用 HTTPS',
  address_not_public: '只能下载公网地址的文件',
  too_many_redirects: '下载地址跳转次数过多',
  asset_too_large: '文件超过大小上限',
  download_timeout: '下载超时，请检查网络后重试',
  download_failed: '下载失败，请检查网络后重试',
  service_refused: '文件已失效或暂时无法下载',
  content_incomplete: '下载的文件不完整，请稍后重试',
  content_wrong: '下载内容不是所需的文件，请稍后重试',
  // File system error codes.
  ENOSPC: '磁盘空间不足，请清理空间或重新选择目录',
  EACCES: '目录没有写入权限，请重新选择目录',
  EPERM: '目录没有写入权限，请重新选择目录',
};

interface Details {
  cause?: unknown;
  /** Another try may succeed. */
  isTransient?: boolean;
  /** The HTTP status, when that caused the failure. */
  status?: number;
}

/** Why a public file could not be fetched, with a text fit to show the user. */
export class PublicAssetError extends Error {
  override readonly name = 'PublicAssetError';
  readonly code: string;
  readonly isTransient: boolean;
  readonly status: number | undefined;

  constructor(code: string, { cause, isTransient = false, status }: Details = {}) {
    super(messages[code] ?? '文件写入失败', { cause });
    this.code = code;
    this.isTransient = isTransient;
    this.status = status;
  }
}
