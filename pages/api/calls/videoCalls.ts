import { assertNoRelayFailure } from '../../../contracts/errors/transportError';
import { stripForbiddenFields } from '../../../contracts/legacy/forbiddenFields';
import { withoutAccountFields } from '../../../contracts/legacy/withoutAccountFields';
import type { PlainRecord } from '../../../contracts/values/records';
import { buildMotionTransferRequest } from '../../../contracts/video/buildMotionTransferRequest';
import { buildMinimaxH3Request, type MinimaxH3RequestInput } from '../../../contracts/video/minimaxH3Request';
import {
  MOTION_TRANSFER_OPTIONS_PATH,
  MOTION_TRANSFER_QUERY_PATH_TEMPLATE,
  MOTION_TRANSFER_SUBMIT_PATH,
} from '../../../contracts/video/motionTransfer';
import { buildOmniRequest } from '../../../contracts/video/omniRequest';
import type { TolmoVideoJob } from '../../../contracts/video/videoJob';
import { stripVideoToolUnsupportedFields } from '../../../contracts/video/videoToolFilter';
import { unwrapEnvelope } from '../transport/requestJson';
import type { ServiceConnection } from '../transport/ServiceConnection';
import type { BeforeSend } from './legacyCalls';
import { normalizeTaskReceipt } from './normalizeTaskReceipt';

const LEGACY_SUBMIT_PATH = '/client/generation/submit';
const TOLMO = '/client/video/tolmo';
const TOLMO_QUOTE_TIMEOUT_MS = 120_000;

const envelopeKept = { unwrap: false } as const;

const toolBody = (request: PlainRecord): PlainRecord =>
  stripForbiddenFields(stripVideoToolUnsupportedFields(request));

/** The video models. MiniMax H3 on generation-v2 goes through `generationV2Calls`. */
export function videoCalls(service: ServiceConnection) {
  function submit(path: string, body: PlainRecord, beforeSend?: BeforeSend): Promise<unknown> {
    const text = JSON.stringify(body);
    beforeSend?.(JSON.parse(text));
    return service.post(path, text, envelopeKept);
  }

  return {
    fetchVideoCapabilities: () => service.get('/client/video/capabilities', envelopeKept),

    async submitMinimaxH3Generation(input: MinimaxH3RequestInput, beforeSend?: BeforeSend) {
      const reply = await submit(LEGACY_SUBMIT_PATH, buildMinimaxH3Request(input), beforeSend);
      return assertNoRelayFailure(unwrapEnvelope(reply));
    },
    /** OMNI, checked against its capability. */
    async submitVessa41(request: PlainRecord, capability: unknown, beforeSend?: BeforeSend) {
      const reply = await submit(LEGACY_SUBMIT_PATH, buildOmniRequest(request, capability), beforeSend);
      return assertNoRelayFailure(normalizeTaskReceipt(reply));
    },

    fetchMotionTransferOptions: () => service.get(MOTION_TRANSFER_OPTIONS_PATH, envelopeKept),
    async submitMotionTransfer(draft: PlainRecord, capability: unknown, beforeSend?: BeforeSend) {
      const body = buildMotionTransferRequest(draft, capability);
      return assertNoRelayFailure(
        unwrapEnvelope(await submit(MOTION_TRANSFER_SUBMIT_PATH, body, beforeSend)),
      );
    },
    queryMotionTransferTask: (taskId: string) =>
      service.get(MOTION_TRANSFER_QUERY_PATH_TEMPLATE.replace('{task_id}', encodeURIComponent(taskId))),

    submitVideoUpscale: async (request: PlainRecord, beforeSend?: BeforeSend) =>
      submit('/client/video/upscale/submit', toolBody(withoutAccountFields(request, 'mode')), beforeSend),
    submitVideoReplace: async (request: PlainRecord, beforeSend?: BeforeSend) =>
      submit('/client/video/replace/submit', toolBody(withoutAccountFields(request)), beforeSend),

    getTolmoVideoSkus: () => service.get(`${TOLMO}/skus`, envelopeKept),
    prepareTolmoVideoUpload: (body: PlainRecord, isReference = false) =>
      service.post(`${TOLMO}/upload/prepare${isReference ? '?wan_reference=true' : ''}`, body),
    completeTolmoVideoUpload: (body: PlainRecord) => service.post(`${TOLMO}/upload/complete`, body),
    quoteTolmoVideo: (body: PlainRecord) =>
      service.post(`${TOLMO}/quote`, body, { ...envelopeKept, timeoutMs: TOLMO_QUOTE_TIMEOUT_MS }),
    submitTolmoVideo: (body: PlainRecord) =>
      service.post(`${TOLMO}/submit`, body, envelopeKept) as Promise<TolmoVideoJob>,
    getTolmoVideoJob: (id: string) =>
      service.get(`${TOLMO}/${encodeURIComponent(id)}`, envelopeKept) as Promise<TolmoVideoJob>,
  };
}
