import type { PlainRecord } from '../../../contracts/values/records';
import { currentAccountScope } from '../../base/accountScope';
import type { PendingImageRequest } from '../generation-v2/PendingImageRequest';
import { aTask } from './aTask';

/** The body of a poster, as pages build it. */
export const aPosterBody = (id: string, fields: PlainRecord = {}): PlainRecord => ({
  model: 'image_gpt_2_5',
  business_mode: 'domestic',
  workspace: 'poster',
  client_request_id: id,
  prompt: '夏日海边的保温杯',
  output_count: 1,
  aspect_ratio: '1:1',
  aspectRatio: '1024x1024',
  resolution: '1K',
  image_refs: [],
  ...fields,
});

/** A request of the poster page that was stored a moment ago and not sent. */
export function aPendingRequest(
  fields: Partial<PendingImageRequest> = {},
  body: PlainRecord = {},
): PendingImageRequest {
  const id = fields.id ?? 'poster-1';
  return {
    ...aTask({ page: 'poster' }),
    id,
    storageAccountScope: currentAccountScope().accountScope,
    selectedClientModel: 'image_gpt_2_5',
    generationRoute: 'v2',
    generationSubmissionState: 'unconfirmed',
    generationBatchId: id,
    resultIndex: 0,
    outputCount: '1',
    outputDir: '/out',
    regenerateRequest: { submitMethod: 'generation-v2', payload: aPosterBody(id, body) },
    ...fields,
  };
}

export const POSTER = { page: 'poster', workspace: 'poster' } as const;
