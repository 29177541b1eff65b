import { stripForbiddenFields } from '../../../contracts/legacy/forbiddenFields';
import { withoutAccountFields } from '../../../contracts/legacy/withoutAccountFields';
import { paidCalls } from '../../../contracts/values/paidCalls';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ServiceConnection } from '../transport/ServiceConnection';

const BASE = '/client/digital-human';
/** The other answers take seconds, and the page does nothing else until they are there. */
const ANSWER_TIMEOUT_MS = 180_000;

/** Scripts, voices and talking videos. Replies keep their envelope. Order scripts through `repeatLostOrders`. */
export function digitalHumanCalls(service: ServiceConnection) {
  const get = (path: string) => service.get(BASE + path, { unwrap: false });
  const post =
    (path: string, timeoutMs = ANSWER_TIMEOUT_MS, calls: Pick<ServiceConnection, 'post'> = service) =>
    ({ provider, channel, upstream_key, ...request }: PlainRecord) =>
      calls.post(BASE + path, stripForbiddenFields(withoutAccountFields(request)), {
        unwrap: false,
        timeoutMs,
      });
  return {
    getDigitalHumanOptions: () => service.strict.get(`${BASE}/options`, { unwrap: false }),
    generateDigitalHumanScript: post('/scripts/generate'),
    rewriteDigitalHumanScript: post('/scripts/rewrite'),
    checkDigitalHumanAvatar: post('/avatar/check'),
    previewDigitalHumanTts: post('/tts/preview'),
    estimateDigitalHumanTask: post('/estimate', ANSWER_TIMEOUT_MS, service.strict),
    submitDigitalHumanTtsTask: post('/tts/tasks', paidCalls.others.limitMs),
    submitDigitalHumanTask: post('/tasks', paidCalls.others.limitMs),
    getDigitalHumanTtsTask: (id: string) => get(`/tts/tasks/${encodeURIComponent(id)}`),
    getDigitalHumanTask: (id: string) => get(`/tasks/${encodeURIComponent(id)}`),
    listDigitalHumanTtsTasks: (limit = 20, offset = 0) => get(`/tts/tasks?limit=${limit}&offset=${offset}`),
    listDigitalHumanHistory: (limit = 20, offset = 0) => get(`/tasks?limit=${limit}&offset=${offset}`),
  };
}
