import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { assertNoRelayFailure } from '../../../contracts/errors/transportError';
import { assertGenerationV2Task, generationV2QueryPath } from '../../../contracts/generation-v2/taskReceipts';
import {
  detailCollageSubmission,
  productMainFastSubmission,
  whiteBgGptSubmission,
} from '../../../contracts/legacy/dedicatedSubmissions';
import { stripForbiddenFields } from '../../../contracts/legacy/forbiddenFields';
import { type LegacySubmission, legacySubmission } from '../../../contracts/legacy/legacySubmission';
import { serverWorkspace } from '../../../contracts/legacy/serverWorkspace';
import { wireBusinessMode } from '../../../contracts/values/businessMode';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { randomUuid } from '../../base/requestIds';
import { parseServerQuote, type ServerQuote } from '../serverQuote';
import { isGatewayReply } from '../taskReply';
import { checkedReply } from '../transport/checkedReply';
import { isAcceptedTask } from '../transport/requestJson';
import type { ServiceConnection } from '../transport/ServiceConnection';
import { findOriginalGenerationInHistory, lookupOriginalGenerationRequest } from './lookupOriginalRequest';
import { flatReply, normalizeTaskReceipt } from './normalizeTaskReceipt';

/**
 * Called once with a copy of the body, just before it is sent; from then on it may have been accepted. If it throws,
 * nothing is sent.
 */
export type BeforeSend = (body: PlainRecord) => void;

const QUOTE_TIMEOUT_MS = 12_000;
const QUOTE_REFUSAL_STATUSES = [400, 402, 403, 422, 503];

/** Quotes, submissions and tasks of the legacy image and video routes. */
export const legacyCalls = (service: ServiceConnection) => ({
  /** A refusal is returned, not thrown: `allowed` is false and `reason` says why. */
  async quoteGeneration(request: PlainRecord, signal?: AbortSignal): Promise<ServerQuote> {
    const body = {
      ...stripForbiddenFields(request),
      business_mode: wireBusinessMode(request.business_mode),
      workspace: request.workspace === undefined ? undefined : serverWorkspace(request.workspace),
      client_request_id: `quote-${randomUuid()}`,
    };
    try {
      const options = { unwrap: false, timeoutMs: QUOTE_TIMEOUT_MS, signal };
      return parseServerQuote(await service.post('/client/generation/quote', body, options));
    } catch (error) {
      const refusal = refusedQuote(error);
      if (refusal) return refusal;
      throw error;
    }
  },

  submitGeneration: (
    request: PlainRecord,
    beforeSend?: BeforeSend,
    options: { imageAdmission?: boolean } = {},
  ) => submit(service, legacySubmission(request), beforeSend, options.imageAdmission),
  submitDetailGeneration: (request: PlainRecord, beforeSend?: BeforeSend) =>
    submit(service, detailCollageSubmission(request), beforeSend),
  submitProductMainFast: (request: PlainRecord, beforeSend?: BeforeSend) =>
    submit(service, productMainFastSubmission(request), beforeSend),
  submitWhiteBgGpt: (request: PlainRecord, beforeSend?: BeforeSend) =>
    submit(service, whiteBgGptSubmission(request), beforeSend),

  /**
   * Without a route, the id tells which contract the task belongs to. An end that isn't the task's is thrown, so that
   * callers ask again.
   */
  async queryTask(taskId: string, route?: string, model?: string): Promise<unknown> {
    const isV2 = route ? route === 'v2' : taskId.startsWith('v2_');
    const path = isV2
      ? generationV2QueryPath(taskId)
      : `/client/generation/tasks/${encodeURIComponent(taskId)}`;
    const reply = await service.get(path, { unwrap: false });
    if (isV2) return checkedReply(reply, () => assertGenerationV2Task(reply, taskId, model));
    const receipt = normalizeTaskReceipt(reply, 'query');
    if (isGatewayReply(receipt)) throw new ApiRequestError(503, reply);
    return receipt;
  },

  lookupOriginalGenerationRequest: (
    clientRequestId: string,
    actorUserId: number,
    modelId: string,
    businessMode?: string,
    workspace?: string,
  ) =>
    lookupOriginalGenerationRequest(service, {
      clientRequestId,
      actorUserId,
      modelId,
      businessMode,
      workspace,
    }),
  findOriginalGenerationInHistory: (clientRequestId: string, actorUserId: number) =>
    findOriginalGenerationInHistory(service, clientRequestId, actorUserId),
});

function refusedQuote(error: unknown): ServerQuote | null {
  if (!(error instanceof ApiRequestError) || !QUOTE_REFUSAL_STATUSES.includes(error.status)) return null;
  try {
    const quote = parseServerQuote(error.payload);
    return quote.allowed ? null : quote;
  } catch {
    return null;
  }
}

async function submit(
  service: ServiceConnection,
  { path, body, isStrict, canAskForAdmission }: LegacySubmission,
  beforeSend?: BeforeSend,
  imageAdmission = false,
): Promise<unknown> {
  const text = JSON.stringify(body);
  const headers = imageAdmission && canAskForAdmission ? { 'X-Orvx-Image-Admission': '1' } : undefined;
  beforeSend?.(JSON.parse(text));
  const reply = await service.post(path, text, { unwrap: false, headers });
  const { allowed, data } = asPlainObject(reply);
  const isRefused = allowed === false || asPlainObject(data).allowed === false;
  if (isRefused && (isStrict || !isAcceptedTask(reply))) {
    throw new ApiRequestError(200, reply);
  }
  return assertNoRelayFailure(isStrict ? normalizeTaskReceipt(reply) : flatReply(reply));
}
