import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { scopedStorageKey } from '../../base/accountScope';
import { randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { writeVerified } from '../../base/writeVerified';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { PoseSignature } from '../detection/poseSignature';
import { type PoseMode, type PosePoolEntry, poseKey } from './assignPoses';

/** The poses handed out since the round began, across batches. */
export interface PoseRound {
  used: string[];
  signatures: PoseSignature[];
  skippedSimilar?: string[];
  /** Absent in rounds of older builds. */
  photoCursor?: boolean;
  revision?: string;
}

export interface RoundPlace {
  businessMode: BusinessMode;
  /** Count as used while no round is stored. */
  seedKeys(): string[];
  /** Restarts a round of an older build from the seed keys. */
  requireCursor: boolean;
}

export const poseRoundStorageKey = (businessMode: BusinessMode) =>
  scopedStorageKey(`orvx.pose_generation.round.v1:${businessMode}`);

export function readPoseRound({ businessMode, seedKeys, requireCursor }: RoundPlace): PoseRound {
  const text = surroundings.storage.getItem(poseRoundStorageKey(businessMode));
  if (!text) return { used: seedKeys(), signatures: [] };
  const round: PoseRound = JSON.parse(text);
  if (!Array.isArray(round?.used) || !Array.isArray(round.signatures))
    throw new UserRefusal('无法读取本轮姿势记录');
  return requireCursor && !round.photoCursor
    ? { ...round, used: seedKeys(), signatures: [], skippedSimilar: [] }
    : round;
}

export const writePoseRound = (businessMode: BusinessMode, round: PoseRound): void =>
  writeVerified(
    poseRoundStorageKey(businessMode),
    JSON.stringify(round),
    '本轮姿势记录无法保存，请检查本地存储；尚未提交生成',
  );

export const startNewPoseRound = (businessMode: BusinessMode): void =>
  writePoseRound(businessMode, { used: [], signatures: [], photoCursor: true, revision: randomUuid() });

/** The poses of the pool that the newest tasks used since one was last repeated, oldest first. */
export function recentCyclePoseKeys(
  tasks: readonly GenerationTask[],
  pool: readonly PosePoolEntry[],
): string[] {
  const bound = new Set(pool.map(poseKey));
  const newestFirst = [...tasks].sort((a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? ''));
  const keys = new Set<string>();
  for (const { details } of newestFirst) {
    const key = details?.poseGenerationPoseKey ?? '';
    if (keys.has(key)) break;
    if (bound.has(key)) keys.add(key);
  }
  return [...keys].reverse();
}

export function unusedPoses(
  { used, skippedSimilar = [] }: PoseRound,
  pool: readonly PosePoolEntry[],
  mode: PoseMode,
) {
  const taken = new Set(mode === 'random' ? used : [...used, ...skippedSimilar]);
  return pool.filter((pose) => !taken.has(poseKey(pose)));
}

/** 0 while the round can't be read; a draw reports why. */
export function countUnusedRoundPoses(
  place: RoundPlace,
  pool: readonly PosePoolEntry[],
  mode: PoseMode,
): number {
  try {
    return unusedPoses(readPoseRound(place), pool, mode).length;
  } catch {
    return 0;
  }
}
