import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isPlainObject } from '../../../contracts/values/records';
import { textFingerprint } from '../../base/textFingerprint';
import { byNumber } from './byAge';
import type { GenerationTask, RegenerateRequest } from './GenerationTask';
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

/**
 * The same for files whose order doesn't matter: chosen again in another order, they make the same picture. They are
 * sorted as choosers list them, so that earlier pictures, whose keys have the order of the form, are still known.
 */
export const fileAddresses = (files: readonly File[]): string[] =>
  files.toSorted((a, b) => byNumber(a.name, b.name)).map(fileAddress);

/** Stands for the material that is drawn from these when the order is sent; of one, for that material itself. */
export const poolAddress = (...drawnFrom: readonly string[]): string =>
  `https://file.invalid/${textFingerprint(JSON.stringify(drawnFrom.toSorted()))}`;

/** The body in a form in which equal pictures have equal texts. */
function comparable(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(comparable);
  if (!isPlainObject(value)) return value;
  const names = Object.keys(value).filter((name) => !describesPress(name));
  return Object.fromEntries(names.sort().map((name) => [name, comparable(value[name])]));
}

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
    const text = JSON.stringify(comparable(sentBody(make('key'))));
    return addresses.map((address) => textFingerprint(text.replaceAll(ANY_FILE, address)));
  } catch (error) {
    if (error instanceof UserRefusal) return addresses.map(() => '');
    throw error;
  }
}

/** The key of the same request for these files in their roles, where building each request would take too long. */
export const withFileKeys = (key: string, roles: readonly (readonly File[])[]): string =>
  key && textFingerprint(JSON.stringify([key, roles.map(fileAddresses)]));

export const asksFor = ({ details }: GenerationTask, key: string): boolean =>
  key !== '' && details?.pictureKey === key;
