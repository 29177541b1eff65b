/*
 * Takes one chosen file to the service and returns the reference by which later requests name it.
 * The file's name is corrected and its content checked first, then the configuration decides an
 * ordered list of channels: passes straight to the storage, and uploads through the server. Steps
 * inside a channel are repeated by withRetries, and the next channel starts only when the one
 * before failed with an error that isFinalFailure doesn't count as final. What an error counts as
 * therefore decides both how often a step runs and whether another channel gets its turn.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { firstPresentValue, recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { wait } from '../../base/wait';
import type { ApiClient } from '../ApiClient';
import { TransferTimeout } from '../transport/TransferTimeout';
import { assertReadable } from './assertReadable';
import { type UploadConfig, uploadConfigForClient } from './uploadConfig';
import {
  isFinalFailure,
  isKindRefused,
  isLoginFailure,
  mergedReply,
  uploadFailureError,
} from './uploadFailures';

/** How requests name an uploaded file. Values keep the type that the service gave them. */
export interface AssetReference {
  asset_id?: string | number;
  assetId?: string | number;
  image_id?: string | number;
  video_id?: string | number;
  audio_id?: string | number;
  url?: string;
  fileName?: string;
  contentType?: string;
  size?: number | string;
}

/**
 * The names are tried from left to right. The two asset id fields fall back to each other and to a
 * plain id, so a reply with only an id of 7 fills both with 7.
 */
const REFERENCE_FIELDS: Record<keyof AssetReference, string[]> = {
  asset_id: ['asset_id', 'assetId', 'id'],
  assetId: ['assetId', 'asset_id', 'id'],
  image_id: ['image_id', 'imageId'],
  video_id: ['video_id', 'videoId'],
  audio_id: ['audio_id', 'audioId'],
  url: ['url', 'asset_url', 'assetUrl', 'public_url', 'publicUrl'],
  fileName: ['fileName', 'file_name'],
  contentType: ['contentType', 'content_type'],
  size: ['size'],
};

/** The first reply that names a field gives it. */
function assetReferenceFrom(...replies: unknown[]): AssetReference {
  const levels = replies.map(mergedReply);
  // Each field is looked up on its own, so one reference can take its id from the first reply and
  // its file name from the second.
  const fields = Object.entries(REFERENCE_FIELDS).map(([field, names]) => {
    const values = levels.map((level) => firstPresentValue(level, names));
    return [field, values.find((value) => value !== undefined)];
  });
  const reference: AssetReference = Object.fromEntries(fields.filter(([, value]) => value !== undefined));
  // An id or an address is the least that a later request can use. Callers run this inside a
  // retried step, so a reply without either makes the service be asked again.
  if (!reference.asset_id && !reference.url) throw new Error('素材上传完成后未返回可用资产引用');
  return reference;
}

/**
 * The configuration is cached by this very object, so a new wrapper for each upload would read it
 * each time.
 */
export type UploadClient = Pick<
  ApiClient,
  'fetchUploadConfig' | 'prepareUpload' | 'completeUpload' | 'uploadToOss' | 'uploadViaServer'
>;

interface UploadAssetOptions {
  /** A reply of `fetchUploadConfig` to use instead of asking. */
  config?: unknown;
  /** Further names of the kind, for services that don't know the first. */
  prepareKinds?: readonly string[];
  /** Refuse a file above the limits before anything is sent. */
  respectDirectSizeLimits?: boolean;
  /**
   * Applies to each PUT to the storage, not to the whole upload. Uploads through the server don't
   * get it.
   */
  directUploadTimeoutMs?: number;
}

/**
 * Each pass prepares a new place in the storage, so a place that fails is given up after its own
 * tries. Two passes of three tries make at most six PUTs.
 */
const DIRECT_PASSES = 2;
/**
 * Counts the first try too.
 */
const TRIES = 3;

/** Retries a step with a short back-off, unless the failure is final. */
async function withRetries<Result>(
  step: () => Promise<Result>,
  isFinal: (error: unknown) => boolean,
): Promise<Result> {
  for (let tries = 1; ; tries += 1) {
    try {
      return await step();
    } catch (error) {
      if (tries === TRIES || isFinal(error)) throw error;
      // With three tries the pauses are 250 and 500 ms. The bound of 750 ms would matter only from
      // a fourth try on.
      await wait(Math.min(250 * tries, 750));
    }
  }
}

/** One pass of a direct upload: prepare, PUT, complete. */
async function uploadDirectly(
  client: UploadClient,
  file: File,
  kinds: readonly string[],
  timeoutMs?: number,
): Promise<AssetReference> {
  const preparation = mergedReply(await prepareUploadWithKinds(client, file, kinds));
  const address = recordText(preparation, ['uploadUrl', 'upload_url']);
  const objectKey = recordText(preparation, ['objectKey', 'object_key']);
  const uploadId = recordText(preparation, ['uploadId', 'upload_id']) || undefined;
  // The upload id may be missing, but without an address or a key there is nothing to send to or
  // to complete.
  if (!address || !objectKey) throw new Error('服务端未返回上传地址');
  const headers = directUploadHeaders(preparation);
  // A missing or zero timeout is left out of the options, so it doesn't override the client's own
  // limit with 0.
  const put = () => client.uploadToOss(address, file, headers, timeoutMs ? { timeoutMs } : {});
  const isTimeout = (error: unknown) => error instanceof TransferTimeout;
  await withRetries(put, isTimeout).catch((error) => {
    // No other storage error is final: another slot or the other channel may still work.
    throw isTimeout(error) ? error : new UserRefusal('素材上传失败，请检查网络后重试');
  });
  const completion = { objectKey, object_key: objectKey, uploadId, upload_id: uploadId };
  // Reading the reference is part of the step, so a completion that names no file is repeated like
  // a failed one. The preparation fills in fields that the completion leaves out.
  return withRetries(
    async () => assetReferenceFrom(await client.completeUpload(completion), preparation),
    isFinalFailure,
  );
}

function directUploadHeaders(preparation: PlainRecord): PlainRecord {
  const headers = asPlainObject(preparation.headers);
  const type = recordText(preparation, ['contentType', 'content_type']);
  // Header names ignore case, so a content-type in any spelling counts. Adding another beside it
  // would send the type twice.
  const hasType = Object.keys(headers).some((name) => name.trim().toLowerCase() === 'content-type');
  return type && !hasType ? { ...headers, 'Content-Type': type } : headers;
}

async function prepareUploadWithKinds(
  client: UploadClient,
  file: File,
  kinds: readonly string[],
): Promise<unknown> {
  const type = file.type || 'application/octet-stream';
  const about = {
    filename: file.name,
    fileName: file.name,
    contentType: type,
    content_type: type,
    size: file.size,
  };
  let refusal: unknown;
  for (const kind of kinds) {
    try {
      return await client.prepareUpload({ ...about, kind });
    } catch (error) {
      // Only a refused kind leads to the next name. Any other error goes up at once, also a login
      // failure whose text happens to mention the kind.
      if (!isKindRefused(error) || isLoginFailure(error)) throw error;
      refusal = error;
    }
  }
  throw refusal;
}

/** Throws for a file that neither channel accepts. True when it fits only the direct channel. */
function exceedsProxyLimit(config: UploadConfig, file: File, kind: string): boolean {
  const isVideoOrAudio =
    /^(?:video|audio)\//i.test(file.type) || /(?:^|[_-])(?:video|audio)(?:$|[_-])/.test(kind);
  const directLimit = isVideoOrAudio ? config.directVideoMaxBytes : config.directMaxBytes;
  const proxyLimit = isVideoOrAudio ? config.videoMaxBytes : config.maxBytes;
  // Undefined means that the service named no direct limit, and then the proxy limit isn't checked
  // here either. Null goes on to the proxy check, where it rules out the direct channel.
  if (directLimit === undefined) return false;
  if (directLimit !== null && file.size > directLimit) {
    throw new UserRefusal(`素材超过服务器直传上限（${formatByteLimit(directLimit)}）`);
  }
  if (!proxyLimit || file.size <= proxyLimit) return false;
  if (config.directEnabled && directLimit !== null) return true;
  throw new UserRefusal('素材超过服务器代理上传上限，直传当前不可用');
}

function formatByteLimit(limit: number): string {
  // Only whole units are shortened: 1048576 gives 1 MiB, while 1536 stays 1536 B. GiB is tried
  // first, or 1 GiB would read 1024 MiB.
  if (limit % 1024 ** 3 === 0) return `${limit / 1024 ** 3} GiB`;
  return limit % 1024 ** 2 === 0 ? `${limit / 1024 ** 2} MiB` : `${limit} B`;
}

/** Windows saves JPEG pictures of web pages as .jfif, an extension that services refuse. */
export function withKnownExtension(file: File): File {
  const name = file.name.replace(/\.(?:jfif|pjpeg|pjp)$/i, '.jpg');
  // The type is replaced along with the name. A file typed image/pjpeg would otherwise pass
  // assertReadable without a look at its content.
  return name === file.name ? file : new File([file], name, { type: 'image/jpeg' });
}

/** Uploads one file through the first channel that works, and returns its reference. */
export async function uploadAssetFile(
  client: UploadClient,
  chosen: File,
  kind: string,
  options: UploadAssetOptions = {},
): Promise<AssetReference> {
  const file = withKnownExtension(chosen);
  await assertReadable(file, kind);
  const config = await uploadConfigForClient(client, options.config);
  const kinds = [
    ...new Set([kind, ...(options.prepareKinds ?? [])].map((name) => name.trim()).filter(Boolean)),
  ];
  const isOversize = options.respectDirectSizeLimits === true && exceedsProxyLimit(config, file, kind);

  const uploadThroughServer = () =>
    withRetries(
      async () => assetReferenceFrom(await client.uploadViaServer(config.serverUploadUrl, file, kind)),
      isFinalFailure,
    );
  const direct = () => uploadDirectly(client, file, kinds, options.directUploadTimeoutMs);

  // With both channels open and the proxy preferred, the order is server, direct, direct, server.
  // Without that preference the first entry is missing. An oversize file never gets a server
  // entry.
  const channels: (() => Promise<AssetReference>)[] = [];
  if (config.serverEnabled && !isOversize && config.preferredMode === 'server_proxy')
    channels.push(uploadThroughServer);
  if (config.directEnabled) channels.push(...Array(DIRECT_PASSES).fill(direct));
  if (config.serverEnabled && !isOversize) channels.push(uploadThroughServer);

  let lastFailure: unknown;
  for (const upload of channels) {
    try {
      return await upload();
    } catch (error) {
      // A file that was moved or changed during the upload makes channels fail too. Checking again
      // names the file instead of blaming the network.
      await assertReadable(file, kind);
      if (isFinalFailure(error)) throw uploadFailureError(error);
      lastFailure = error;
    }
  }
  // The server was left out for this file, so the message says why no other way remained.
  if (isOversize) throw new UserRefusal('素材超过服务器代理上传上限，直传当前不可用，请稍后重试');
  throw uploadFailureError(lastFailure);
}
