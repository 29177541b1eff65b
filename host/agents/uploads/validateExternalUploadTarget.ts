/*
 * Checks the service's reply to a prepared upload before any byte goes to the address in it. The
 * address, the object key and the headers are tested against each other and against the type of
 * the file; one failed test refuses the whole reply.
 */
import { asPlainObject, record } from '../../../contracts/values/records';
import { isStorageHost } from '../../cloud/isStorageHost';
import type { Cloud } from '../../cloud/openCloud';
import { ExternalInputError } from '../ExternalLocalRun';
import { hasControlCharacter } from '../grantedPath';
import { isSafeId } from '../safeId';

export interface ExternalUploadIntent {
  intent_id: string;
  uploadUrl: string;
  headers: Record<string, string>;
}

export const invalidUpload = () => new ExternalInputError('素材类型、文件或上传信息不正确');

/**
 * Lower case, because `areUploadHeaders` lowers the names before it compares them.
 */
const ALLOWED_HEADERS = ['content-type', 'content-md5', 'x-oss-security-token', 'x-oss-forbid-overwrite'];

/** Accepts only an address in the service's own object storage that names the announced object. */
export function validateExternalUploadTarget(
  reply: unknown,
  mime: string,
  storage: Pick<Cloud, 'storageDomain' | 'developmentHost'>,
): ExternalUploadIntent {
  const {
    intent_id,
    uploadUrl,
    objectKey,
    expiresIn,
    allowedUploadHosts: hosts,
    headers,
  } = asPlainObject(reply);
  // Parsing is tested first, as `new URL` would throw a `TypeError` instead of the refusal.
  if (!isSafeId(intent_id) || typeof uploadUrl !== 'string' || !URL.canParse(uploadUrl))
    throw invalidUpload();
  const url = new URL(uploadUrl);
  // `hosts` comes from the same reply as the address, so the host must also pass `isStorageHost`.
  // An explicit `:443` is accepted, because `URL` drops the default port.
  const isValid =
    Number.isInteger(expiresIn) &&
    Number(expiresIn) >= 1 &&
    Number(expiresIn) <= 86_400 &&
    url.protocol === 'https:' &&
    !(url.username || url.password || url.hash || url.port) &&
    Array.isArray(hosts) &&
    hosts.length <= 5 &&
    hosts.includes(url.hostname) &&
    isStorageHost(url.hostname, storage) &&
    namesObject(url, objectKey) &&
    areUploadHeaders(headers, mime);
  if (!isValid) throw invalidUpload();
  return { intent_id, uploadUrl, headers };
}

function namesObject(url: URL, key: unknown): boolean {
  // The key must be a plain relative path: not empty, no leading slash, no backslash and no `..`
  // segment.
  if (
    typeof key !== 'string' ||
    /^$|^\/|\\/.test(key) ||
    hasControlCharacter(key) ||
    key.split('/').includes('..')
  )
    return false;
  try {
    // The path `/a%20b.png` matches the key `a b.png`. A malformed percent sequence makes the
    // decoding throw, which counts as no match.
    return decodeURIComponent(url.pathname) === `/${key}`;
  } catch {
    return false;
  }
}

/**
 * Missing headers fail too, since a `content-type` equal to the announced type is required. Line
 * breaks are refused because they would end the header.
 */
function areUploadHeaders(headers: unknown, mime: string): headers is Record<string, string> {
  const entries = Object.entries(record(headers) ?? {}).map(
    ([name, value]) => [name.toLowerCase(), value] as const,
  );
  return (
    entries.every(
      ([name, value]) =>
        ALLOWED_HEADERS.includes(name) &&
        typeof value === 'string' &&
        value.length <= 8192 &&
        !/[\r\n]/.test(value),
    ) && entries.find(([name]) => name === 'content-type')?.[1] === mime
  );
}
