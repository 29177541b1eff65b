import { vi } from 'vitest';
import type { GenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ImageCalls } from '../generation-v2/ImageRequestContext';

/** The service's receipt for a request. */
export const aReceipt = (requestId: string, fields: PlainRecord = {}) => ({
  success: true,
  model_id: 'image_gpt_2_5',
  client_request_id: requestId,
  task_id: `v2_${requestId}`,
  query_path: `/client/generation-v2/tasks/v2_${requestId}`,
  charged_points: 1,
  status: 'running',
  terminal: false,
  data: { status: 1 },
  ...fields,
});

export const aResult = (requestId: string, url = `https://r.test/${requestId}.png`) =>
  aReceipt(requestId, {
    status: 'completed',
    terminal: true,
    data: { status: 2, result_urls: [url], outputs: [{ index: 0, status: 'completed', result_url: url }] },
  });

export const aLookup = (requestId: string, state: string, fields: PlainRecord = {}) => {
  const found = state !== 'not_found';
  return {
    lookup_contract_version: 1,
    client_request_id: requestId,
    can_resubmit: false,
    found,
    recovery_state: state,
    ...(found && { model_id: 'image_gpt_2_5', generation_route: 'v2' }),
    ...fields,
  };
};

/** A service that accepts everything and never finishes; a test overrides the replies it needs. */
export const imageCalls = (capabilities: unknown) =>
  ({
    getGenerationV2Capabilities: vi.fn(async () => capabilities as never),
    quoteGenerationV2: vi.fn(async (_body: unknown) => ({ estimated_points: 1 }) as never),
    submitGenerationV2: vi.fn(async (body: unknown, beforeSend?: (body: GenerationV2Body) => void) => {
      const { client_request_id: id = '' } = body as GenerationV2Body;
      beforeSend?.(structuredClone(body as GenerationV2Body));
      return aReceipt(id) as never;
    }),
    queryTask: vi.fn(async (taskId: string): Promise<unknown> => aReceipt(taskId.slice(3))),
    lookupGenerationV2Request: vi.fn(async (id: string): Promise<unknown> => aLookup(id, 'not_found')),
  }) satisfies ImageCalls;
