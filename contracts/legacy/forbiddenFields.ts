import { isPlainObject, type PlainRecord } from '../values/records';

// Pages assemble legacy request bodies from form fields and stored records, which also hold prices, folders and the
// service's routing details. None of that may be sent.

const namesIn = (groups: Record<string, string>): ReadonlySet<string> =>
  new Set(Object.values(groups).flatMap((names) => names.trim().split(/\s+/)));

export const FORBIDDEN_FIELDS = namesIn({
  folderOnThisComputer: 'output_dir outputDir',
  credentials: `
    api_key apiKey secret secret_key client_secret key password access_token auth_token refresh_token
    session_token id_token token cookie cookies authorization`,
  whoPays: 'billing billing_account_id billingAccountId actor_user_id actorUserId',
  points: `
    charged_points chargedPoints estimated_points estimatedPoints estimated_model_points estimatedModelPoints
    estimated_duration_points estimatedDurationPoints points_per_second pointsPerSecond points_per_task
    pointsPerTask`,
  prices: 'price unit_price unitPrice price_points pricePoints cost cost_points costPoints',
  routing: `
    provider provider_node_id providerNodeId channel channel_node_id channelNodeId upstream upstream_node_id
    upstreamNodeId upstream_key upstreamKey upstream_voice_id upstreamVoiceId api_base apiBase runninghub
    runningHub runninghub_key runningHubKey runninghub_node_id runningHubNodeId`,
  toldByTheService: `
    result_url resultUrl supports_video_input supportsVideoInput video_model_label videoModelLabel`,
});

/** The keys by which an entry of a reference list shows that it is a file, a path, or bound to a model. */
export const RAW_REFERENCE_KEYS = namesIn({
  addresses: 'url image_url imageUrl video_url videoUrl',
  content: 'file file_path filePath local_path localPath base64 data',
  models: 'model model_name modelName model_key modelKey',
  routing: 'provider channel upstream upstream_url upstreamUrl upstream_key upstreamKey',
});

/** "Api-Key", "API_KEY" and "apiKey" are one name. */
export const fieldNameKey = (name: string): string => name.replace(/[^a-z0-9]/gi, '').toLowerCase();

const FORBIDDEN_FORMS: ReadonlySet<string> = new Set([...FORBIDDEN_FIELDS].map(fieldNameKey));
const FORBIDDEN_BEGINNING =
  /^(?:provider|channel|upstream|apikey|secret|credential|password|localpath|outputdir|billing)/;
/** Form fields carry their label in their name: this one holds the output folder. */
const OUTPUT_FOLDER_LABEL = '输出目录';

function isForbiddenField(name: string): boolean {
  const key = fieldNameKey(name);
  return FORBIDDEN_FORMS.has(key) || FORBIDDEN_BEGINNING.test(key) || name.includes(OUTPUT_FOLDER_LABEL);
}

/** In an image set, a "token" is the mark of an uploaded picture in the user's notes. */
const isImageToken = (name: string, value: unknown): boolean =>
  name === 'token' && typeof value === 'string' && /^@图片[1-9]$/.test(value);

type MaySend = (name: string, value: unknown) => boolean;

/** A copy with only the fields that `maySend` accepts, at any depth. */
export function filterFields(value: unknown, maySend: MaySend): unknown {
  if (Array.isArray(value)) return value.map((entry) => filterFields(entry, maySend));
  if (!isPlainObject(value)) return value;
  const kept = Object.entries(value).filter(([name, entry]) => maySend(name, entry));
  // `fromEntries` keeps a key "__proto__" as data, where an assignment would change the copy's prototype.
  return Object.fromEntries(kept.map(([name, entry]) => [name, filterFields(entry, maySend)]));
}

/** A copy without the fields that must never be sent, at any depth. */
export function stripForbiddenFields(body: PlainRecord): PlainRecord;
export function stripForbiddenFields(value: unknown): unknown;
export function stripForbiddenFields(value: unknown): unknown {
  return filterFields(value, (name) => !isForbiddenField(name));
}

export function stripForbiddenFieldsKeepingImageTokens(body: PlainRecord): PlainRecord {
  return filterFields(
    body,
    (name, value) => isImageToken(name, value) || !isForbiddenField(name),
  ) as PlainRecord;
}
