import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { hasHttpScheme } from '../../../contracts/values/addresses';
import { isPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { textFingerprint } from '../../base/textFingerprint';
import type { GenerationTask, RegenerateRequest } from './GenerationTask';
import { REPEATING, stageOf } from './requestStage';
import { sentBody } from './sentBody';

/** Fields that describe the press, or a file's name, and not the picture. Files are compared by their addresses. */
const PRESS_FIELDS = new Set([
  ...['client_request_id', 'quote_fingerprint', 'business_mode', 'id', 'fileName', 'selected_files'],
  ...['source_index', 'source_count', 'template_concurrency', 'match_mode'],
  // A new template gets another id when the service has it.
  'active_template_id',
]);
const describesPress = (name: string): boolean =>
  PRESS_FIELDS.has(name) || name.startsWith('selected_template_');

/** Pasted pictures without a name get a new one at each paste. */
const PASTED_NAME = /^pasted-image-\d+-\d+/;

type FileFacts = Pick<File, 'name' | 'size' | 'type' | 'lastModified'>;

/** As much of a file as `fileAddress` needs, to be stored. */
export const storedFile = ({ name, size, type, lastModified }: File): FileFacts => ({
  name,
  size,
  type,
  lastModified,
});

/**
 * Stands for a file in `requestKey` before it is uploaded. A file made by the client needs a date that is the same
 * each time, or its pictures are paid for again.
 */
export const fileAddress = ({ name, size, type, lastModified }: FileFacts): string =>
  `https://file.invalid/${textFingerprint(JSON.stringify([name.replace(PASTED_NAME, ''), size, type, lastModified]))}`;

/** Stands for the material that is drawn from these when the order is sent; of one, for that material itself. */
export const poolAddress = (...drawnFrom: readonly string[]): string =>
  `https://file.invalid/${textFingerprint(JSON.stringify(drawnFrom.toSorted()))}`;

const isAddress = (value: unknown): boolean => typeof value === 'string' && hasHttpScheme(value);

const FILE_FIELDS = ['url', 'asset_id', 'image_id'];

/** The body in a form in which equal pictures have equal texts. */
function comparable(value: unknown, withFiles: boolean): unknown {
  if (Array.isArray(value)) return value.map((entry) => comparable(entry, withFiles));
  if (!isPlainObject(value)) return withFiles || !isAddress(value) ? value : '';
  const names = Object.keys(value)
    .filter((name) => !describesPress(name) && (withFiles || !FILE_FIELDS.includes(name)))
    .sort();
  return Object.fromEntries(names.map((name) => [name, comparable(value[name], withFiles)]));
}

const comparableText = (body: PlainRecord, withFiles: boolean): string =>
  JSON.stringify(comparable(body, withFiles));

/** Two fingerprints of the body: with and without its files. */
const KEY = /^v1:[^/]+\/v1:[^/]+$/;

/** False for the keys of earlier versions, which say nothing about a picture. */
export const isRequestKey = (text: string): boolean => KEY.test(text);

/**
 * Names the picture that a request asks for: the same for two requests that would give the same picture. `make` is
 * the function that builds the request itself, called with `fileAddress` in place of the uploaded addresses. Empty
 * when it refuses the form. Store the key in `details.pictureKey`.
 */
export const requestKey = (make: (id: string) => RegenerateRequest): string => keysOf(make, [''])[0] ?? '';

/** Stands for any uploaded file, where only the rest of a request matters. */
export const ANY_FILE = 'https://file.invalid/any';

/** The `requestKey` of each file, for forms with many: their requests differ in nothing else, so one is built. */
export const requestKeys = (
  make: (id: string, address: string) => RegenerateRequest,
  files: readonly (File | string)[],
): string[] =>
  keysOf(
    (id) => make(id, ANY_FILE),
    files.map((file) => (typeof file === 'string' ? file : fileAddress(file))),
  );

function keysOf(make: (id: string) => RegenerateRequest, addresses: readonly string[]): string[] {
  try {
    const body = sentBody(make('key'));
    const text = comparableText(body, true);
    const bare = textFingerprint(comparableText(body, false));
    return addresses.map((address) => `${textFingerprint(text.replaceAll(ANY_FILE, address))}/${bare}`);
  } catch (error) {
    if (error instanceof UserRefusal) return addresses.map(() => '');
    throw error;
  }
}

/** The key of the same request for these files in their roles, where building each request would take too long. */
export const withFileKeys = (key: string, roles: readonly (readonly File[])[]): string =>
  key.replace(/^[^/]+/, (request) =>
    textFingerprint(JSON.stringify([request, roles.map((files) => files.map(fileAddress))])),
  );

/** Stored records are shared and never change, so each body is read once. */
const bareKeys = new WeakMap<RegenerateRequest, string>();

function bareKeyOf(request: RegenerateRequest): string {
  const known = bareKeys.get(request);
  if (known !== undefined) return known;
  let key = '';
  try {
    key = textFingerprint(comparableText(sentBody(request), false));
  } catch {
    // A request that can't be read equals no other.
  }
  bareKeys.set(request, key);
  return key;
}

/**
 * Whether a stored request asks for this picture. Requests of earlier versions have another kind of key, or none. While
 * such a request is open, it counts for every picture with the same settings, whatever its files.
 */
export function asksFor(task: GenerationTask, key: string): boolean {
  const { details, regenerateRequest } = task;
  const own = details?.pictureKey ?? '';
  if (!key || own === key) return key !== '';
  if (isRequestKey(own) || !regenerateRequest || REPEATING[stageOf(task)] !== 'wait') return false;
  return bareKeyOf(regenerateRequest) === key.slice(key.indexOf('/') + 1);
}
