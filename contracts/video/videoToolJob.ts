/*
 * Turns replies about video tool jobs into typed records, and tells what to show for a job and
 * whether to go on polling. A reply is unwrapped first; then its identity and status are checked,
 * and its amounts, quotes and metadata are read, where a bad value throws. Unusable outputs are
 * dropped instead, and the polling check later finds them lacking. The history parser puts each
 * item through the same job parser. The functions for outputs, polling and status text expect a
 * job that has been parsed.
 */
import { safePublicHttpsUrl } from '../values/addresses';
import { contentFieldText } from '../values/fieldText';
import { asPlainObject, type PlainRecord, record, recordsIn } from '../values/records';
import { positiveNumber } from './capabilityFields';

// Strict readers for the jobs of the video tools. They throw bare codes; the caller keeps the job and asks again.

export const VIDEO_TOOL_LABELS = {
  enhance_fast: '极速高清',
  enhance_standard: '标准高清',
  erase_standard: '普通去字幕',
  erase_refined: '精细去字幕',
  separate_voice: '人声分离',
} as const;

const RESOLUTIONS = ['1080p', '2k', '4k', 'source'] as const;
const STATUSES = [
  'created',
  'submitting',
  'queued',
  'processing',
  'submission_uncertain',
  'manual_review',
  'ready',
  'succeeded',
  'failed',
] as const;
const OUTPUT_KINDS = ['video', 'voice', 'background'] as const;
const POINT_FIELDS = ['estimated_points', 'charged_points', 'refunded_points'] as const;

export type VideoToolId = keyof typeof VIDEO_TOOL_LABELS;
export type VideoToolResolution = (typeof RESOLUTIONS)[number];

export interface VideoToolOutput {
  kind: (typeof OUTPUT_KINDS)[number];
  label: string;
  url: string;
}

export interface VideoToolQuote {
  tool: VideoToolId;
  resolution: VideoToolResolution;
  points: string;
  points_per_second: string;
}

export interface VideoToolJob extends Partial<Record<(typeof POINT_FIELDS)[number], string>> {
  job_id: string;
  client_request_id: string;
  preparation_id: string;
  tool: VideoToolId;
  status: (typeof STATUSES)[number];
  resolution: VideoToolResolution;
  created_at: string;
  expires_at: string;
  /** Duration, size and frame rate of the source, once the service has read it. */
  metadata: Record<string, number> | null;
  quotes: VideoToolQuote[];
  outputs: VideoToolOutput[];
  video_url: string;
  error_code: string;
}

/** What the caller knows of the job that it asked for. */
interface ExpectedJob {
  jobId?: string;
  requestId?: string;
  preparationId?: string;
  tool?: string;
  resolution?: string;
}

/**
 * `Object.hasOwn` keeps inherited names such as "toString" from passing as tools, which the `in`
 * operator would let through.
 */
export const isVideoToolId = (value: unknown): value is VideoToolId =>
  typeof value === 'string' && Object.hasOwn(VIDEO_TOOL_LABELS, value);

export const isVideoToolResolution = (value: unknown): value is VideoToolResolution =>
  RESOLUTIONS.some((known) => known === value);

/**
 * Accepts 1 to 200 characters: a letter or digit, then up to 199 letters, digits, underscores,
 * colons or hyphens. The text is returned unchanged, and a number is refused rather than
 * converted.
 */
export function videoToolIdentity(value: unknown): string {
  if (typeof value === 'string' && /^[a-z0-9][\w:-]{0,199}$/i.test(value)) return value;
  throw new Error('invalid_task_identity');
}

/**
 * Amounts stay decimal text, so no digits are lost to floating point; `Number` serves only the
 * upper limit. "12.50" comes back as "12.50", while "-1", "1e3", ".5" and a text with nine
 * decimals throw.
 */
export function videoToolAmount(value: unknown): string {
  const text = typeof value === 'string' ? value : contentFieldText(value);
  if (/^\d+(?:\.\d{1,8})?$/.test(text) && Number(text) <= 1_000_000_000) return text;
  throw new Error('invalid_task_amount');
}

export function unwrapToolEnvelope(reply: unknown): PlainRecord {
  const fields = asPlainObject(reply);
  // A reply without a `code` counts as the data itself. With one, only the number 200 passes; the
  // text "200" throws.
  if (!Object.hasOwn(fields, 'code')) return fields;
  if (fields.code !== 200) throw new Error('invalid_tool_envelope');
  return asPlainObject(fields.data);
}

/**
 * Gives back both values with their narrowed types, ready to be spread, so a job and its quotes
 * pass the same check.
 */
function toolAndResolution({ tool, resolution }: PlainRecord) {
  if (!isVideoToolId(tool) || !isVideoToolResolution(resolution)) throw new Error('invalid_tool');
  return { tool, resolution };
}

function readMetadata(value: unknown): VideoToolJob['metadata'] {
  if (value === undefined || value === null) return null;
  const fields = record(value);
  if (!fields) throw new Error('invalid_metadata');
  // Only fields that are present are read, so a source with a known width alone gives just the
  // width. A present field that `positiveNumber` refuses fails the whole job.
  const stated = ['duration_seconds', 'width', 'height', 'fps'].filter((name) => name in fields);
  return Object.fromEntries(
    stated.map((name) => {
      const number = positiveNumber(fields[name]);
      if (number === null) throw new Error('invalid_metadata');
      return [name, number];
    }),
  );
}

/** An output without a safe address is left out, so the job goes on being polled. */
const readOutputs = (value: unknown): VideoToolOutput[] =>
  recordsIn(value).flatMap((output) => {
    // An unknown kind drops the output too, as the empty array adds nothing to the result.
    const kind = OUTPUT_KINDS.find((known) => known === output.kind);
    const url = safePublicHttpsUrl(output.url);
    return kind && url ? [{ kind, label: contentFieldText(output.label), url }] : [];
  });

/**
 * Unlike an output, a single bad quote throws and so fails the whole job: a price is not left out
 * silently.
 */
const readQuotes = (value: unknown): VideoToolQuote[] =>
  recordsIn(value).map((quote) => ({
    ...toolAndResolution(quote),
    points: videoToolAmount(quote.points),
    points_per_second: videoToolAmount(quote.points_per_second),
  }));

export function parseVideoToolJob(reply: unknown, expected: ExpectedJob = {}): VideoToolJob {
  const data = unwrapToolEnvelope(reply);
  const identity = {
    job_id: videoToolIdentity(data.job_id),
    client_request_id: videoToolIdentity(data.client_request_id),
    preparation_id: videoToolIdentity(data.preparation_id),
    ...toolAndResolution(data),
  };
  const pairs = [
    [expected.jobId, identity.job_id],
    [expected.requestId, identity.client_request_id],
    [expected.preparationId, identity.preparation_id],
    [expected.tool, identity.tool],
    [expected.resolution, identity.resolution],
  ];
  // An expectation that is absent or empty is not compared. Any other must be equal, so that a
  // reply about another job is not taken for the one asked for.
  if (pairs.some(([wanted, given]) => wanted && wanted !== given)) throw new Error('task_identity_mismatch');
  const status = STATUSES.find((known) => known === data.status);
  if (!status) throw new Error('invalid_task_status');
  // A point field that is missing or null stays absent from the job, so callers can tell "not
  // stated" from zero.
  const stated = POINT_FIELDS.filter((name) => data[name] !== undefined && data[name] !== null);
  return {
    ...identity,
    status,
    created_at: contentFieldText(data.created_at),
    expires_at: contentFieldText(data.expires_at),
    metadata: readMetadata(data.metadata),
    quotes: readQuotes(data.quotes),
    outputs: readOutputs(data.outputs),
    video_url: safePublicHttpsUrl(data.video_url) ?? '',
    error_code: contentFieldText(data.error_code),
    ...Object.fromEntries(stated.map((name) => [name, videoToolAmount(data[name])])),
  };
}

/**
 * Accepts whole numbers from 1 to 2^53 − 1; zero and numeric text fail. `Number(value)` changes
 * nothing at run time, but TypeScript needs it because `isSafeInteger` doesn't narrow `unknown`.
 */
export const isHistoryCursor = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) > 0;

export function parseVideoToolHistory(reply: unknown): { items: VideoToolJob[]; next_cursor: number | null } {
  const { items, next_cursor: cursor = null } = unwrapToolEnvelope(reply);
  if (!Array.isArray(items)) throw new Error('invalid_history');
  if (cursor !== null && !isHistoryCursor(cursor)) throw new Error('invalid_history_cursor');
  // One malformed item throws and so fails the whole page. An empty page ends the history even if
  // the reply names a cursor, so a caller that follows cursors doesn't go round on empty pages.
  return {
    items: items.map((item) => parseVideoToolJob(item)),
    next_cursor: items.length > 0 ? cursor : null,
  };
}

/**
 * Generic, so that the caller gets its own type of quote back. Quotes count only while the
 * preparation is "ready", and both tool and resolution must match.
 */
export function videoToolQuoteFor<Quote extends { tool: string; resolution: string }>(
  preparation: { status: string; quotes: readonly Quote[] } | null | undefined,
  tool: string,
  resolution: string,
): Quote | null {
  if (preparation?.status !== 'ready') return null;
  return preparation.quotes.find((quote) => quote.tool === tool && quote.resolution === resolution) ?? null;
}

const expectedKinds = ({ tool }: VideoToolJob) =>
  tool === 'separate_voice' ? ['voice', 'background'] : ['video'];

export function videoToolOutputs(job: VideoToolJob): VideoToolOutput[] {
  if (job.status !== 'succeeded') return [];
  const fallback: VideoToolOutput[] = job.video_url
    ? [{ kind: 'video', label: '处理后视频', url: job.video_url }]
    : [];
  // The fallback comes last, so a listed video output wins over `video_url`. For `separate_voice`
  // the fallback is ignored, since "video" is not among its kinds.
  const candidates = [...job.outputs, ...fallback];
  return expectedKinds(job).flatMap((kind) => candidates.find((output) => output.kind === kind) ?? []);
}

/** Whether the job must still be polled: a succeeded one may not have all its outputs yet. */
export function videoToolJobNeedsSync(job: VideoToolJob): boolean {
  if (job.status === 'failed' || job.status === 'ready') return false;
  // Any other unfinished status has no outputs, so 0 < 1 keeps the polling going. A succeeded
  // `separate_voice` with only its voice gives 1 < 2 and is polled again.
  return videoToolOutputs(job).length < expectedKinds(job).length;
}

const STATUS_TEXTS: Partial<Record<VideoToolJob['status'], string>> = {
  failed: '处理失败',
  manual_review: '后台处理中',
  queued: '排队中',
  submission_uncertain: '正在同步任务',
};

export function videoToolJobStatusText(job: VideoToolJob): string {
  if (job.status === 'succeeded') return videoToolJobNeedsSync(job) ? '结果同步中' : '已完成';
  // A status without a text of its own, such as "created" or "processing", gets the general one.
  return STATUS_TEXTS[job.status] ?? '处理中';
}
