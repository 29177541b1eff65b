const messages = {
  invalid_url: '下载地址不合法',
  https_required: '下载地址必须使用 HTTPS',
  address_not_public: '只能下载公网地址的文件',
  too_many_redirects: '下载地址跳转次数过多',
  asset_too_large: '文件超过大小上限',
  download_timeout: '下载超时，请检查网络后重试',
  download_failed: '下载失败，请检查网络后重试',
  service_refused: '文件已失效或暂时无法下载',
};

interface Details {
  cause?: unknown;
  /** Another try may succeed. */
  isPassing?: boolean;
}

/** Why a public file could not be fetched, with a text fit to show the user. */
export class PublicAssetError extends Error {
  override readonly name = 'PublicAssetError';
  readonly code: keyof typeof messages;
  readonly isPassing: boolean;

  constructor(code: keyof typeof messages, { cause, isPassing = false }: Details = {}) {
    super(messages[code], { cause });
    this.code = code;
    this.isPassing = isPassing;
  }
}
