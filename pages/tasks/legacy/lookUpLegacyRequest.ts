import { recordText } from '../../../contracts/values/fieldText';
import { paidCalls } from '../../../contracts/values/paidCalls';
import type { ApiClient } from '../../api/ApiClient';
import { surroundings } from '../../base/surroundings';
import type { GenerationTask, RegenerateRequest } from '../records/GenerationTask';
import { sentBody } from '../records/sentBody';
import type { TaskTexts } from '../records/TaskUnderway';

/** The record's texts when the lookup finds that the request isn't running. */
export interface LookupTexts {
  rejected: TaskTexts;
  /** It never reached a model, and cost nothing. */
  stopped: TaskTexts;
  /** The outcome needs manual review. */
  needsSupport: TaskTexts;
  missing: TaskTexts;
}

/**
 * Looks up a request whose reply was lost, and returns the changes to its record; nothing while the outcome is
 * unknown.
 */
export async function lookUpLegacyRequest(
  api: Pick<ApiClient, 'lookupOriginalGenerationRequest'>,
  { id, regenerateRequest, details }: GenerationTask & { regenerateRequest: RegenerateRequest },
  actorUserId: number,
  words: LookupTexts,
): Promise<Partial<GenerationTask>> {
  const sent = sentBody(regenerateRequest);
  const askedAt = surroundings.now();
  const found = await api.lookupOriginalGenerationRequest(
    id,
    actorUserId,
    recordText(sent, ['model', 'model_id']),
    recordText(sent, ['business_mode']),
    recordText(sent, ['workspace']),
  );
  const { legacyNotFoundFirstAt: firstMiss, ...others } = details ?? {};
  const notMissing = firstMiss ? { details: others } : {};
  if (found.kind === 'accepted') {
    const { taskId } = found;
    return { ...notMissing, taskId, status: '正在恢复连接', generationSubmissionState: undefined };
  }
  if (found.kind === 'rejected') return { ...words.rejected, generationSubmissionState: 'rejected' };
  if (found.kind === 'stopped') {
    return found.requiresSupport
      ? { ...words.needsSupport, generationSubmissionState: 'support_required', chargedPoints: '0' }
      : { ...words.stopped, generationSubmissionState: 'rejected', chargedPoints: '0' };
  }
  const isMissing = found.kind === 'unresolved' && found.source === 'lookup' && found.reason === 'not_found';
  return isMissing ? missingRequestChanges(details, words.missing, askedAt) : notMissing;
}

/**
 * The service doesn't know the request. It may be slow to list it, so the wait counts from the first miss, and to when
 * the last lookup started: the computer can sleep before the reply arrives.
 */
export function missingRequestChanges(
  details: GenerationTask['details'],
  words: TaskTexts,
  askedAt: number,
): Partial<GenerationTask> {
  // A first miss in the future means that the clock was set back: the wait restarts.
  const missingSince = Math.min(Date.parse(details?.legacyNotFoundFirstAt ?? '') || askedAt, askedAt);
  const noted = { ...details, legacyNotFoundFirstAt: new Date(missingSince).toISOString() };
  if (askedAt - missingSince < paidCalls.others.lostAfterMs) {
    return { status: '等待恢复', generationSubmissionState: 'unknown', details: noted };
  }
  const evidence = { legacyLookupTerminal: 'outcome_unknown', legacyLookupEvidence: 'not_found' };
  return { ...words, generationSubmissionState: 'support_required', details: { ...noted, ...evidence } };
}
