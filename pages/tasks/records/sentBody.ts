import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import {
  detailCollageSubmission,
  productMainFastSubmission,
  whiteBgGptSubmission,
} from '../../../contracts/legacy/dedicatedSubmissions';
import { legacySubmission } from '../../../contracts/legacy/legacySubmission';
import type { PlainRecord } from '../../../contracts/values/records';
import type { RegenerateRequest } from './GenerationTask';

/** The body as it is sent, after the API client's changes. */
export function sentBody({ submitMethod, payload }: RegenerateRequest): PlainRecord {
  if (submitMethod === 'generation-v2') return { ...buildGenerationV2Body(payload) };
  if (submitMethod === 'detail') return detailCollageSubmission(payload).body;
  if (submitMethod === 'product_fast') return productMainFastSubmission(payload).body;
  if (submitMethod === 'white_bg') return whiteBgGptSubmission(payload).body;
  return legacySubmission(payload).body;
}
