import { contentFieldText, recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, recordsIn } from '../../../contracts/values/records';
import { laidOver } from '../replyReaders';

/** In `pages/public`: a clip for each voice, and a manifest with rows such as `{ "voice_id": …, "file": … }`. */
const FOLDER = 'digital-human/voice-previews/';

/** Empty for a file that could lead out of the folder. */
function voicePreviewPath(file: unknown): string {
  const path = contentFieldText(file).replaceAll('\\', '/').replace(/^\/+/, '');
  if (!path || path.includes('..') || /^[a-z][a-z\d+.-]*:/i.test(path)) return '';
  return path.startsWith(FOLDER) ? path : FOLDER + path;
}

const usablePairs = (pairs: [string, unknown][]): [string, string][] =>
  pairs
    .map(([id, file]): [string, string] => [id.trim(), voicePreviewPath(file)])
    .filter(([id, path]) => id && path);

/** Clip paths by voice id. */
export function parseVoicePreviewManifest(json: unknown): Map<string, string> {
  const view = laidOver(json);
  const rows = recordsIn(view.voices ?? view.items).map((row): [string, string] => [
    recordText(row, ['voice_id', 'voiceId', 'id']),
    recordText(row, ['file', 'filename', 'audio', 'path']),
  ]);
  const listed = usablePairs([...rows, ...Object.entries(asPlainObject(view.previews))]);
  const flat = Object.entries(asPlainObject(json)).filter(([, file]) => typeof file === 'string');
  return new Map(listed.length > 0 ? listed : usablePairs(flat));
}

export const loadVoicePreviews = (): Promise<Map<string, string>> =>
  // biome-ignore lint/style/noRestrictedGlobals: a file of the pages, not a service call
  fetch(`${FOLDER}manifest.json`, { cache: 'no-store' })
    .then((reply) => reply.json())
    .then(parseVoicePreviewManifest, () => new Map());
