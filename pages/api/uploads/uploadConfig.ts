/*
 * Reads the service's upload settings into one shape and keeps them for a short time for each
 * client. A reply passes through readUploadConfig, which accepts both spellings of a name and
 * fills gaps with defaults that keep uploads possible. Two caches stand side by side:
 * fetchUploadConfigCached holds replies as they came, uploadConfigForClient holds settings already
 * read, and neither looks into the other. Both let a login error through and treat any other
 * failed reading as an empty reply.
 */
import { isLoginExpiredError } from '../../../contracts/errors/loginExpiry';
import { isNonBlankText, recordText } from '../../../contracts/values/fieldText';
import type { PlainRecord } from '../../../contracts/values/records';
import { isWithin } from '../../base/isWithin';
import { surroundings } from '../../base/surroundings';
import { isLoginFailure, mergedReply } from './uploadFailures';

/**
 * The service's upload settings. A null direct limit disables direct upload of large files; a null proxy limit means
 * none.
 */
export interface UploadConfig {
  /**
   * Uploads compare this only with server_proxy; any other text leaves the direct channel first.
   */
  preferredMode: string;
  directEnabled: boolean;
  serverEnabled: boolean;
  serverUploadUrl: string;
  maxBytes?: number | null;
  videoMaxBytes?: number | null;
  directMaxBytes?: number | null;
  directVideoMaxBytes?: number | null;
  /** With their dots; the client's own list when the service names none. */
  allowedExtensions: string[];
}

const DEFAULT_EXTENSIONS =
  '.bmp .jpeg .jpg .png .webp .gif .avif .heic .heif .mp4 .mov .pdf .txt .log .zip'.split(' ');

/**
 * The first name with a usable value decides; null, blank text and objects are passed over. A
 * channel is off only when the service says so: 0 and "off" close it, while a missing flag or an
 * unknown word leaves it open.
 */
function readFlag(reply: PlainRecord, names: readonly string[]): boolean {
  for (const name of names) {
    const value = reply[name];
    if (typeof value === 'boolean') return value;
    if (typeof value === 'number') return value !== 0;
    if (isNonBlankText(value)) {
      return !/^(?:0|false|off|disabled|no)$/i.test(value.trim());
    }
  }
  return true;
}

function readByteLimit(reply: PlainRecord, names: readonly string[]): number | null | undefined {
  for (const name of names) {
    const value = reply[name];
    // Null is an answer of its own and ends the search, unlike a missing value, which lets the
    // next name be tried.
    if (value === null) return null;
    // Digits as text count, so "5242880" gives 5242880. Zero, negatives, fractions and text such
    // as "5MB" are passed over as if absent.
    const limit = typeof value === 'number' || /^\d+$/.test(String(value)) ? Number(value) : 0;
    if (Number.isSafeInteger(limit) && limit > 0) return limit;
  }
  return undefined;
}

export function readUploadConfig(answer: unknown): UploadConfig {
  const reply = mergedReply(answer);
  const extensions = reply.allowedExtensions ?? reply.allowed_extensions;
  return {
    preferredMode: recordText(reply, ['preferredMode', 'preferred_mode'], 'oss_direct'),
    directEnabled: readFlag(reply, ['directUploadEnabled', 'direct_upload_enabled']),
    serverEnabled: readFlag(reply, ['serverUploadEnabled', 'server_upload_enabled']),
    serverUploadUrl: recordText(reply, ['serverUploadUrl', 'server_upload_url'], '/client/upload/file'),
    maxBytes: readByteLimit(reply, ['maxBytes', 'max_bytes']),
    videoMaxBytes: readByteLimit(reply, ['videoMaxBytes', 'video_max_bytes']),
    directMaxBytes: readByteLimit(reply, ['directMaxBytes', 'direct_max_bytes']),
    directVideoMaxBytes: readByteLimit(reply, ['directVideoMaxBytes', 'direct_video_max_bytes']),
    allowedExtensions:
      Array.isArray(extensions) && extensions.length > 0
        ? extensions.map((extension) => String(extension).toLowerCase())
        : DEFAULT_EXTENSIONS,
  };
}

interface ConfigSource {
  fetchUploadConfig(): Promise<unknown>;
}

/** By client, and so by login: accounts may have different limits. */
type ConfigCache<Value> = WeakMap<ConfigSource, { value: Value; readAt: number }>;

const REPLY_LIFE_MS = 60_000;
const CONFIG_LIFE_MS = 30_000;
/**
 * Weak keys let an entry go together with its client.
 */
const replies: ConfigCache<unknown> = new WeakMap();
const configs: ConfigCache<UploadConfig> = new WeakMap();

/** Without an answer uploads go on with the defaults. */
const fetchConfigReply = (client: ConfigSource): Promise<unknown> =>
  client.fetchUploadConfig().catch((error: unknown) => {
    // An ended login must reach the page. The throw also skips the caching, so the next call asks
    // again.
    if (isLoginFailure(error) || isLoginExpiredError(error)) throw error;
    return {};
  });

/** The service's reply as it came, kept for a minute. */
export async function fetchUploadConfigCached(client: ConfigSource): Promise<unknown> {
  // Taken before the request, so the time spent waiting for the answer counts towards the minute.
  const now = surroundings.now();
  const cached = replies.get(client);
  if (cached && isWithin(REPLY_LIFE_MS, cached.readAt)) return cached.value;
  const value = await fetchConfigReply(client);
  // The empty reply after a failure is stored as well, which spares a struggling service a request
  // for each upload.
  replies.set(client, { value, readAt: now });
  return value;
}

/** A reply that the caller already has replaces the cached configuration. */
export async function uploadConfigForClient(client: ConfigSource, reply?: unknown): Promise<UploadConfig> {
  const now = surroundings.now();
  const cached = configs.get(client);
  // A given reply skips the cache but is stored below, so later calls without one use it for 30
  // seconds.
  if (!reply && cached && isWithin(CONFIG_LIFE_MS, cached.readAt)) return cached.value;
  const value = readUploadConfig(reply || (await fetchConfigReply(client)));
  configs.set(client, { value, readAt: now });
  return value;
}
