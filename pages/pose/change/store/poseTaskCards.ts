import { NEVER_ARRIVED } from '../submit/poseErrors';
import type { PoseFolderBatch } from '../submit/poseFolderBatch';
import { type PosePendingEntry, requestIdOf } from '../submit/posePendingJournal';
import type { PoseTaskCard } from './PoseState';

/** Single text requests have no card: they become the shown task. */
export const hasCard = ({ body, batchId }: PosePendingEntry): boolean =>
  body.mode === 'image' || Boolean(batchId);

/** The cards of all jobs that the batch has ordered itself, or of the one at the index. */
export function cardsOfPlan({ batchId, jobs, photos }: PoseFolderBatch, onlyIndex?: number): PoseTaskCard[] {
  const names = new Map(photos.map(({ key, name }) => [key, name]));
  return jobs.flatMap((job, batchIndex) => {
    const { clientRequestId, source, status, mainTaskId, error, reason, photoKey } = job;
    if (batchIndex !== (onlyIndex ?? batchIndex) || job.isEarlier) return [];
    const photo = { folderPhotoKey: photoKey, folderPhotoName: names.get(photoKey) ?? '模特图' };
    return [{ clientRequestId, source, batchId, batchIndex, status, mainTaskId, error, reason, ...photo }];
  });
}

/** What a change of the job at the index makes of its card. A picture that an earlier batch has ordered stays in its place. */
export function changedCards(
  cards: readonly PoseTaskCard[],
  plan: PoseFolderBatch,
  index: number,
): PoseTaskCard[] {
  const job = plan.jobs[index];
  if (!job?.isEarlier) return cardsOfPlan(plan, index);
  const { clientRequestId, status, mainTaskId, error, reason } = job;
  return cards
    .filter((card) => card.clientRequestId === clientRequestId)
    .map((card) => ({ ...card, status, mainTaskId, error, reason }));
}

export function cardOfEntry(entry: PosePendingEntry, position: number): PoseTaskCard {
  const { body, status, mainTaskId, folderPhotoKey, folderPhotoName } = entry;
  const { batchId = requestIdOf(entry), batchIndex = position } = entry;
  const error = status === 'missing' ? NEVER_ARRIVED : '';
  const source = body.poseSources?.[0];
  const request = { clientRequestId: requestIdOf(entry), source, status, mainTaskId, error };
  return { ...request, batchId, batchIndex, folderPhotoKey, folderPhotoName };
}

/** The cards that a restart brings back: every journalled request, and the plan's jobs that were never sent. */
export function rebuildPoseTaskCards(
  journal: readonly PosePendingEntry[],
  plan: PoseFolderBatch | null,
): PoseTaskCard[] {
  const journalled = new Set(journal.map(requestIdOf));
  const unsent = (plan ? cardsOfPlan(plan) : [])
    .filter((card) => !journalled.has(card.clientRequestId))
    // Nothing is uploading or being sent after a restart.
    .map((card) => (isBeingSent(card) ? { ...card, status: 'queued' as const } : card));
  return [...journal.filter(hasCard).map(cardOfEntry), ...unsent];
}

export const isBeingSent = ({ status }: PoseTaskCard): boolean =>
  status === 'uploading' || status === 'quoting' || status === 'submitting';

/** A card that has a task keeps it: a lookup may have found it before its own reply failed. */
export function upsertPoseTaskCards(
  cards: readonly PoseTaskCard[],
  incoming: readonly PoseTaskCard[],
): PoseTaskCard[] {
  const byId = new Map(cards.map((card) => [card.clientRequestId, card]));
  for (const card of incoming) {
    if (card.mainTaskId || !byId.get(card.clientRequestId)?.mainTaskId) byId.set(card.clientRequestId, card);
  }
  return [...byId.values()];
}

/** The newest batch first, each in its own order. */
export function cardsInDisplayOrder(cards: readonly PoseTaskCard[]): PoseTaskCard[] {
  const ranks = new Map(
    [...new Set(cards.map(({ batchId }) => batchId))].map((batchId, rank) => [batchId, rank]),
  );
  const rankOf = ({ batchId }: PoseTaskCard) => ranks.get(batchId) ?? 0;
  return cards.toSorted((a, b) => rankOf(b) - rankOf(a) || a.batchIndex - b.batchIndex);
}
