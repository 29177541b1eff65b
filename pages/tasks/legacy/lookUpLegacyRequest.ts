import { recordText } from '../../../contracts/values/fieldText';
import type { ApiClient } from '../../api/ApiClient';
import { surroundings } from '../../base/surroundings';
import type { GenerationTask, RegenerateRequest } from '../records/GenerationTask';
import { forgetMisses, noteMiss } from '../records/lostRequests';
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
  task: GenerationTask & { regenerateRequest: RegenerateRequest },
  actorUserId: number,
  words: LookupTexts,
): Promise<Partial<GenerationTask>> {
  const sent = sentBody(task.regenerateRequest);
  const askedAt = surroundings.now();
  const found = await api.lookupOriginalGenerationRequest(
    task.id,
    actorUserId,
    recordText(sent, ['model', 'model_id']),
    recordText(sent, ['business_mode']),
    recordText(sent, ['workspace']),
  );
  if (found.kind === 'accepted') {
    const { taskId } = found;
    return { ...forgetMisses(task), taskId, status: '正在恢复连接', generationSubmissionState: undefined };
  }
  if (found.kind === 'rejected') return { ...words.rejected, generationSubmissionState: 'rejected' };
  if (found.kind === 'stopped') {
    return found.requiresSupport
      ? { ...words.needsSupport, generationSubmissionState: 'support_required', chargedPoints: '0' }
      : { ...words.stopped, generationSubmissionState: 'rejected', chargedPoints: '0' };
  }
  const isMissing = found.kind === 'unresolved' && found.source === 'lookup' && found.reason === 'not_found';
  return isMissing ? missingRequestChanges(task, words.missing, askedAt) : forgetMisses(task);
}

/** The service doesn't know the request. */
export function missingRequestChanges(
  task: GenerationTask,
  words: TaskTexts,
  askedAt: number,
): Partial<GenerationTask> {
  const { isLost, details } = noteMiss(task, askedAt);
  if (!isLost) return { status: '等待恢复', generationSubmissionState: 'unknown', details };
  const evidence = { legacyLookupTerminal: 'outcome_unknown', legacyLookupEvidence: 'not_found' };
  return { ...words, generationSubmissionState: 'support_required', details: { ...details, ...evidence } };
}
