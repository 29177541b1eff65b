import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  assertGenerationV2Capabilities,
  assertMinimaxH3V2Capabilities,
} from '../../../contracts/generation-v2/assertGenerationV2Capabilities';
import {
  buildGenerationV2Body,
  type GenerationV2Body,
  serializeGenerationV2Body,
} from '../../../contracts/generation-v2/buildGenerationV2Body';
import type { GenerationV2Capabilities } from '../../../contracts/generation-v2/GenerationV2Capabilities';
import {
  GENERATION_V2_CAPABILITIES_PATH,
  GENERATION_V2_QUOTE_PATH,
  GENERATION_V2_SUBMIT_PATH,
} from '../../../contracts/generation-v2/generationV2Paths';
import {
  assertGenerationV2Quote,
  assertGenerationV2Task,
  type GenerationV2Quote,
  type GenerationV2TaskReceipt,
  generationV2QueryPath,
} from '../../../contracts/generation-v2/taskReceipts';
import { paidCalls } from '../../../contracts/values/paidCalls';
import { asPlainObject } from '../../../contracts/values/records';
import { wait } from '../../base/wait';
import { checkedReply } from '../transport/checkedReply';
import type { ServiceConnection } from '../transport/ServiceConnection';

const CAPABILITIES_TIMEOUT_MS = 12_000;
const CAPABILITIES_RETRY_MS = 250;
const LOOKUP_TIMEOUT_MS = 15_000;

const envelopeKept = { unwrap: false } as const;

/** Capabilities, quotes and tasks of generation-v2. Quotes have no timeout. */
export const generationV2Calls = (service: ServiceConnection) => ({
  async getGenerationV2Capabilities({ model = '' } = {}): Promise<GenerationV2Capabilities> {
    const isVideo = model === 'video_minimax_h3';
    const path = `${GENERATION_V2_CAPABILITIES_PATH}${isVideo ? '' : '?image_contract=gpt25_direct_submit_v1'}`;
    const ask = () => service.get(path, { ...envelopeKept, timeoutMs: CAPABILITIES_TIMEOUT_MS });
    const reply = await ask().catch(async (error: unknown) => {
      if (!isUnanswered(error)) throw error;
      await wait(CAPABILITIES_RETRY_MS);
      return ask();
    });
    return isVideo
      ? assertMinimaxH3V2Capabilities(reply)
      : withoutOldRevision(assertGenerationV2Capabilities(reply));
  },

  async quoteGenerationV2(request: unknown): Promise<GenerationV2Quote> {
    const body = buildGenerationV2Body(request, 'quote');
    const reply = await service.post(GENERATION_V2_QUOTE_PATH, serializeGenerationV2Body(body), envelopeKept);
    return assertGenerationV2Quote(reply, body);
  },

  /** `beforeSend` gets a copy of the body; when it throws, nothing is sent. */
  async submitGenerationV2(
    request: unknown,
    beforeSend?: (body: GenerationV2Body) => void,
  ): Promise<GenerationV2TaskReceipt> {
    const body = buildGenerationV2Body(request, 'submit');
    const text = serializeGenerationV2Body(body);
    beforeSend?.(structuredClone(body));
    const options = { ...envelopeKept, timeoutMs: paidCalls.vessa35.limitMs };
    const reply = await service.post(GENERATION_V2_SUBMIT_PATH, text, options);
    return checkedReply(reply, () => assertGenerationV2Task(reply, '', body.model, body.client_request_id));
  },

  async queryGenerationV2Task(taskId: string, model?: string): Promise<GenerationV2TaskReceipt> {
    const reply = await service.get(generationV2QueryPath(taskId), envelopeKept);
    return checkedReply(reply, () => assertGenerationV2Task(reply, taskId, model));
  },

  /** Looks up a submission by its client request id. The caller checks the reply. */
  async lookupGenerationV2Request(clientRequestId: string): Promise<unknown> {
    if (!clientRequestId || clientRequestId !== clientRequestId.trim())
      throw new UserRefusal('原请求标识无效');
    return service.get(`/client/generation-v2/requests/${encodeURIComponent(clientRequestId)}`, {
      ...envelopeKept,
      timeoutMs: LOOKUP_TIMEOUT_MS,
    });
  },
});

function isUnanswered(error: unknown): boolean {
  const code = error instanceof ApiRequestError && error.status === 0 && asPlainObject(error.payload).code;
  return code === 'network_error' || code === 'request_timeout';
}

/** Services that still run the first revision of the image model would answer in another form. */
function withoutOldRevision(capabilities: GenerationV2Capabilities): GenerationV2Capabilities {
  const unavailable = { available: false, disabled_reason: 'Vessa 3.5 新版待服务端发布。' };
  const models = capabilities.models.map((entry) =>
    entry.model_id === 'image_gpt_2_5' && entry.model_revision !== 2
      ? {
          ...entry,
          ...unavailable,
          workflows: entry.workflows.map((workflow) => ({ ...workflow, ...unavailable })),
        }
      : entry,
  );
  return { ...capabilities, models };
}
