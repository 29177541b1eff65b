import type { MessageReason } from './Message';

/** Matches technical texts and texts that reveal the service's internals. */
export const TECHNICAL_TEXT_PATTERN = anyOf(
  /\bHTTP\s*\d{3}\b/,
  /诊断码/,
  /\b(?:TypeError|ReferenceError|SyntaxError|AxiosError|Traceback)\b/,
  // A line of a stack trace.
  /(?:^|[\r\n])[ \t]*at[ \t]+\S/,
  /\{\s*["']\w+["']\s*:/,
  /\b(?:(?:access|refresh)[_-]?token|api[_-]?key|(?:task|request|trace)[_-]?id|error[_-]?code|secret|password)\s*[:=]/,
  // Three or more words joined by underscores.
  /\b[a-z]+(?:_[a-z0-9]+){2,}\b/,
  /(?:[a-z]:\\|\\\\)\S/,
  /(?:^|[\s:："'])\/(?:var|home|Users|tmp|app|api|client|v\d+)\b/,
);

export const INTERNAL_TEXT_PATTERN = anyOf(
  /\b(?:token|session|authorization|bearer)\s*[:=]/,
  /\b(?:internal|api|server|upstream|provider|unknown|request|network|invalid)_\w/,
  /\b(?:task|analysis|request|trace|client_request)_id\b/,
  /\berror\s*:/,
  /\bstack\b/,
  /\bSELECT\s+\S.*\sFROM\b|\bINSERT\s+INTO\b|\bUPDATE\s+\S+\s+SET\b|\bSQL(?:ite)?\s*(?:error\b|错误)/,
  /\[\s*[{"']/,
  /(?:^|[\s:："'])\/[a-z0-9_.-]+\/[a-z0-9_./-]/,
  /内部(?:失败|错误|异常)/,
  /服务端(?:内部)?异常/,
  /(?:任务|请求|追踪|流水)(?:号|ID)\s*[:：]/,
);

function anyOf(...patterns: RegExp[]): RegExp {
  return new RegExp(patterns.map((pattern) => pattern.source).join('|'), 'i');
}

export const GENERIC_FAILURE_MESSAGE = '操作失败，请稍后重试';

export const isTechnicalText = (text: string): boolean =>
  TECHNICAL_TEXT_PATTERN.test(text) || INTERNAL_TEXT_PATTERN.test(text);

export const holdsWebAddress = (text: string): boolean => /https?:\/\//i.test(text);

const CANNOT_USE = '文件无法读写，请关闭正在使用它的程序，或换一个目录';
const GONE = '文件或目录已被移动或删除';
const FILE_FAILURES: Readonly<Record<string, string>> = {
  ENOSPC: '磁盘空间不足，请清理空间后重试',
  ENOENT: GONE,
  // A file has taken the place of a folder.
  ENOTDIR: GONE,
  ENAMETOOLONG: '文件名太长，请缩短后重试',
  EIO: '磁盘读写出错，请检查磁盘后重试',
  EACCES: CANNOT_USE,
  EBUSY: CANNOT_USE,
  EPERM: CANNOT_USE,
  EROFS: CANNOT_USE,
  // Windows has more reasons than Node.js has codes, such as a cloud-synced file that can't be fetched now.
  UNKNOWN: CANNOT_USE,
};

/** Puts what the operating system says of a file, such as "ENOSPC: no space left on device", into the user's words. */
export const withFileFailure = (text: string): string =>
  text.replace(
    /\b(E[A-Z]{2,}|UNKNOWN(?=: unknown error)): [a-z].*/s,
    (whole, code: string) => FILE_FAILURES[code] ?? whole,
  );

/** What the host says of files and folders, in full sentences. */
export const FILE_SENTENCES: readonly (readonly [words: RegExp, text: string, MessageReason])[] = [
  [/目录没有写入权限|输出目录无法写入/, '目录没有写入权限，请重新选择目录', 'storage'],
  [/无法创建保存目录/, '无法创建保存目录，请确认磁盘已连接，或重新选择目录', 'storage'],
  [/磁盘空间不足/, '磁盘空间不足，请清理空间或重新选择目录', 'storage'],
  [/保存下载超时/, '保存下载超时，可重新保存，无需重新生成', 'timeout'],
  [/资源超过 512 MB 保存上限/, '资源超过 512 MB 保存上限，请联系管理员', 'refused'],
];

/** The service's own words, when a user may see them; otherwise the fallback. */
export function safeUserMessage(text: unknown, fallback = GENERIC_FAILURE_MESSAGE): string {
  const message = withFileFailure(String(text ?? '').trim());
  return message === '' || isTechnicalText(message) || holdsWebAddress(message) ? fallback : message;
}
