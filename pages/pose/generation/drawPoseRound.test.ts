import { beforeEach, expect, test, vi } from 'vitest';
import { isSameJson } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { PoseEntryUnavailableError } from '../library/importPoseFile';
import type { PoseMode } from './assignPoses';
import { drawPoseRound } from './drawPoseRound';
import { countUnusedRoundPoses, readPoseRound } from './poseRound';

// Runs the step at once, so the tests cover the comparison inside `commit` and not the waiting for
// a lock.
vi.mock('../../base/withNamedLock', () => ({ withNamedLock: (_: string, step: () => unknown) => step() }));
// Poses whose names begin with the same letter look alike.
vi.mock('../detection/outfitPoseDetection', () => ({
  detectOutfitPoseSignature: async ({ name }: File) => ({ letter: name[0] }),
}));
vi.mock('../detection/poseSignature', () => ({
  poseSignaturesSimilar: (a: object, b: object) => isSameJson(a, b),
}));
vi.mock('../library/importPoseFile', () => ({
  PoseEntryUnavailableError: class extends Error {},
  async importPoseTemplateFile(_: unknown, id: string) {
    // The one id that behaves like a pose that is no longer available.
    if (id === 'gone') throw new PoseEntryUnavailableError();
    return new File([], id);
  },
}));

const place = { businessMode: 'domestic' as const, seedKeys: () => [], requireCursor: false };
const poolOf = (names: string) => names.split(' ').map((name) => ({ templateId: name, name }));
const draw = (names: string, mode: PoseMode, count: number) =>
  drawPoseRound({ ...place, api: {} as ApiClient, pool: poolOf(names), mode, count, isCurrent: () => true });
/**
 * Draws and commits in one go; tests that need a pending draw call `draw` directly.
 */
async function take(...request: Parameters<typeof draw>) {
  const { picks, commit } = await draw(...request);
  await commit();
  return picks.map(({ pose }) => pose.name);
}

beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 7 });
});

test('a random draw uses up the round before it begins the next', async () => {
  const [first, second] = [await take('a b c d e', 'random', 3), await take('a b c d e', 'random', 3)];
  expect([...first, ...second.slice(0, 2)].sort().join('')).toBe('abcde');
  // The second draw takes the 2 poses left of 5 and then begins a new round, so only its third
  // pick counts as used.
  expect(readPoseRound(place).used).toEqual([`system:${second[2]}`]);
});

test('poses that resemble the round are skipped in sequence mode only', async () => {
  // `gone` can't be imported and is passed over. The draw ends at b1, so a2 isn't compared yet.
  expect(await take('a1 gone b1 a2', 'sequence', 2)).toEqual(['a1', 'b1']);
  // Only a2 is unused, and it resembles a1. The failed draw still records it as skipped, which is
  // why sequence mode then counts 0 left and random mode 1.
  await expect(draw('a1 b1 a2', 'sequence', 1)).rejects.toThrow('相似 1 个');
  expect(
    (['sequence', 'random'] as const).map((mode) => countUnusedRoundPoses(place, poolOf('a1 b1 a2'), mode)),
  ).toEqual([0, 1]);
});

test('a draw fails when too few poses are left, or when another was committed meanwhile', async () => {
  await expect(draw('a gone', 'random', 2)).rejects.toThrow('可用 1 张');
  // Left uncommitted while another draw of the same round commits; its own commit must then be
  // refused.
  const slow = await draw('a b', 'random', 1);
  await take('a b', 'random', 1);
  await expect(slow.commit()).rejects.toThrow('其他提交已使用本轮姿势');
});
