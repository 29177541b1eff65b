/*
 * Draws the poses for a batch from the current round, which is kept in storage, and imports their
 * files. `drawPoseRound` reads the round, lets the random or the sequence strategy work on it
 * without writing, and hands back the picks with a `commit` that stores the result. Between the
 * two, another draw may commit, so `commit` compares the stored round with the one read at the
 * start. Random mode looks only at which poses were used; sequence mode also compares body
 * positions by signature.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ApiClient } from '../../api/ApiClient';
import { randomUuid } from '../../base/requestIds';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { surroundings } from '../../base/surroundings';
import { withNamedLock } from '../../base/withNamedLock';
import { assertStillCurrent, whileCurrent } from '../assertStillCurrent';
import { detectOutfitPoseSignature } from '../detection/outfitPoseDetection';
import { poseSignaturesSimilar } from '../detection/poseSignature';
import {
  importMyPoseFile,
  importPoseTemplateFile,
  PoseEntryUnavailableError,
  type PoseListingCache,
} from '../library/importPoseFile';
import { downloadFinalOriginal } from '../library/poseFiles';
import { assignPoses, indexPoses, type PoseMode, type PosePoolEntry, poseKey } from './assignPoses';
import {
  type PoseRound,
  poseRoundStorageKey,
  type RoundPlace,
  readPoseRound,
  unusedPoses,
  writePoseRound,
} from './poseRound';

interface DrawRequest extends RoundPlace {
  api: ApiClient;
  pool: readonly PosePoolEntry[];
  mode: PoseMode;
  count: number;
  isCurrent(): boolean;
  /** The pose of a picture that is being regenerated. */
  replacedPose?: PosePoolEntry;
}

export interface PosePick {
  pose: PosePoolEntry;
  file: File;
}

/** With a `failure` there were too few picks. */
type Draw = Required<Pick<PoseRound, 'used' | 'signatures'>> & {
  picks: PosePick[];
  /**
   * Set when the draw runs into a new round; the commit then drops the earlier skipped poses too.
   */
  restarts?: boolean;
  similar: string[];
  failure?: string;
};
type ImportPose = (pose: PosePoolEntry) => Promise<File>;

export function poseImporter(api: ApiClient, isCurrent: () => boolean): ImportPose {
  // One listing cache for all imports made through the returned function.
  const cache: PoseListingCache = {};
  return (pose) =>
    pose.source === 'custom'
      ? importMyPoseFile(api, pose.assetId, isCurrent, cache)
      : importPoseTemplateFile(api, pose.templateId, isCurrent, cache);
}

/**
 * Turns an unavailable pose into undefined so that the draw can go on without it. Other errors are
 * thrown again and end the draw.
 */
function skipUnavailable(error: unknown): undefined {
  if (!(error instanceof PoseEntryUnavailableError)) throw error;
}

async function drawRandom(
  { pool, count, replacedPose }: DrawRequest,
  round: PoseRound,
  importPose: ImportPose,
): Promise<Draw> {
  const candidates = indexPoses(pool);
  // A regenerated picture must not get its old pose back.
  if (replacedPose) candidates.delete(poseKey(replacedPose));
  if (candidates.size === 0)
    throw new UserRefusal(replacedPose ? '请再绑定一张不同的参考图，再重新生成。' : '请先绑定参考图。');
  // A pool smaller than the batch is allowed and repeats poses, but then it may not lose any. With
  // 3 poses for 5 pictures `need` is 3, so one unavailable pose ends in the refusal below; with 5
  // poses for 2 pictures, 3 may drop out.
  const need = Math.min(count, candidates.size);
  const files = new Map<string, File>();
  while (candidates.size >= need) {
    // Built anew for each attempt, because `assignPoses` changes it and a failed attempt must
    // leave no trace.
    const cycle = new Set(round.used.filter((key) => candidates.has(key)));
    // Must be worked out before `assignPoses` fills `cycle`. With 5 candidates and 3 used, drawing
    // 2 just completes the round, while drawing 3 restarts it.
    const restarts = cycle.size + count > candidates.size;
    const poses = assignPoses([...candidates.values()], 'random', count, cycle);
    await runWithConcurrency([...indexPoses(poses)], async ([key, pose]) => {
      const file = files.get(key) ?? (await importPose(pose).catch(skipUnavailable));
      if (file) files.set(key, file);
      else candidates.delete(key);
    });
    const picks = poses.flatMap((pose) => {
      const file = files.get(poseKey(pose));
      return file ? [{ pose, file }] : [];
    });
    // A missing file means that its pose was just removed from `candidates`, so each retry has
    // fewer poses and the loop ends. Files already imported are reused.
    if (picks.length < count) continue;
    // Used keys outside the candidates, such as the replaced pose, aren't in `cycle` and would be
    // lost from an unfinished round without this.
    const kept = restarts ? [] : round.used.filter((key) => !candidates.has(key));
    return {
      picks,
      used: [...kept, ...cycle],
      signatures: restarts ? [] : round.signatures,
      restarts,
      similar: [],
    };
  }
  throw new UserRefusal(`部分参考图已失效，可用 ${candidates.size} 张。请更新姿势库或调整生成数量。`);
}

/** A mannequin that isn't recognised is compared by the photo that it was made from. */
async function signatureOf({ pose, file }: PosePick) {
  // Returns a signature, or a string that says why there is none. The strings are also the keys of
  // `misses` in `drawSequence`.
  const signature = await detectOutfitPoseSignature(file);
  if (signature || pose.source !== 'custom') return signature ?? '未识别';
  // A failed download counts as a miss of this one pose instead of ending the whole draw.
  const bytes = await downloadFinalOriginal(pose.assetId, orvanta.poseDownloadAsset).catch(() => null);
  if (!bytes) return '原图读取失败';
  return (await detectOutfitPoseSignature(new File([bytes], 'pose-original'))) ?? '未识别';
}

async function drawSequence(
  { pool, count, replacedPose, isCurrent }: DrawRequest,
  round: PoseRound,
  importPose: ImportPose,
): Promise<Draw> {
  const available = unusedPoses(round, pool, 'sequence');
  if (available.length < count) {
    throw new UserRefusal(
      `本轮只剩 ${available.length} 个未用姿势，当前需要 ${count} 个。请减少张数、补充姿势或手动开始新一轮。`,
    );
  }
  // Copied because the draw adds to it. Indexes below `round.signatures.length` stay those of the
  // round, and later ones belong to this draw.
  const signatures = [...round.signatures];
  if (replacedPose) {
    const old = await signatureOf({ pose: replacedPose, file: await importPose(replacedPose) });
    if (typeof old === 'string') throw new UserRefusal('原动作无法识别，无法核对新动作是否重复。');
    // The replaced pose joins the comparison so that the new pose can't look like the old one.
    if (!signatures.some((known) => poseSignaturesSimilar(known, old))) signatures.push(old);
  }
  const picks: PosePick[] = [];
  const similar: { key: string; toRound: boolean }[] = [];
  const misses = { 相似: 0, 未识别: 0, 素材失效: 0, 原图读取失败: 0 };
  for (const pose of available) {
    const file = await importPose(pose).catch(skipUnavailable);
    const signature = file ? await whileCurrent(isCurrent, () => signatureOf({ pose, file })) : '素材失效';
    if (typeof signature === 'string') {
      misses[signature] += 1;
      continue;
    }
    const match = signatures.findIndex((known) => poseSignaturesSimilar(known, signature));
    // With 2 signatures in the round, a match at index 1 is a resemblance to the round, and one at
    // index 2 is to the replaced pose or a pick of this draw.
    if (match >= 0) similar.push({ key: poseKey(pose), toRound: match < round.signatures.length });
    else if (file) {
      signatures.push(signature);
      // `push` returns the new length, so the loop stops at the last needed pick and later poses
      // aren't imported.
      if (picks.push({ pose, file }) === count) break;
    }
  }
  const used = [...round.used, ...picks.map(({ pose }) => poseKey(pose))];
  const isEnough = picks.length === count;
  // After a success every look-alike found is skipped for the round. After a failure the picks
  // aren't used, so only poses that resemble the round itself are kept as similar.
  const draw = {
    picks,
    used,
    signatures,
    similar: similar.filter(({ toRound }) => isEnough || toRound).map(({ key }) => key),
  };
  if (isEnough) return draw;
  misses.相似 = similar.length;
  const reasons = Object.entries(misses).flatMap(([reason, times]) => (times ? `${reason} ${times} 个` : []));
  const advice =
    (picks.length > 0 && `可将本批改为 ${picks.length} 张，或补充不同姿势。`) ||
    (misses.相似 > 0 && '可补充不同姿势，或点「开始新一轮」。') ||
    (misses.原图读取失败 > 0 ? '请检查连接后重试，或更换姿势。' : '请补充清晰、可识别的姿势。');
  return {
    ...draw,
    failure: `本次比对只找到 ${picks.length} 个不同动作，需要 ${count} 个。${reasons.join('，')}。${advice}`,
  };
}

/** Picks and imports the poses of a batch. They count as used only once `commit` has run. */
export async function drawPoseRound(
  request: DrawRequest,
): Promise<{ picks: PosePick[]; commit(): Promise<void> }> {
  const { businessMode, replacedPose, isCurrent } = request;
  const key = poseRoundStorageKey(businessMode);
  // The raw text is kept next to the parsed round so that `commit` can tell cheaply whether
  // storage has changed at all.
  const storedText = surroundings.storage.getItem(key);
  const before = readPoseRound(request);
  // Counts the replaced pose as used for the draw, while `before` stays as read for the comparison
  // in `commit`.
  const round = {
    ...before,
    used: [...new Set([...before.used, ...(replacedPose ? [poseKey(replacedPose)] : [])])],
  };
  const pick = request.mode === 'random' ? drawRandom : drawSequence;
  const { picks, used, signatures, similar, restarts, failure } = await whileCurrent(isCurrent, () =>
    pick(request, round, poseImporter(request.api, isCurrent)),
  );
  // Leaves out `skippedSimilar`, so a failed draw that only noted look-alikes doesn't block
  // another draw's commit.
  const content = (each: PoseRound) => JSON.stringify([each.revision, each.used, each.signatures]);
  const commit = () =>
    withNamedLock(key, async () => {
      // Both this check and the new read happen inside the lock, since the page or the round may
      // have changed while waiting for it.
      assertStillCurrent(isCurrent);
      const now = readPoseRound(request);
      if (surroundings.storage.getItem(key) !== storedText && content(now) !== content(before)) {
        // A failed draw has only skip notes to save; they are dropped when the round has moved on.
        if (failure) return;
        throw new UserRefusal('其他提交已使用本轮姿势，请再次选择生成。');
      }
      const skipped = restarts ? [] : [...new Set([...(now.skippedSimilar ?? []), ...similar])];
      // Keeps the used poses, signatures and revision as they are now, and adds only the skipped
      // keys.
      if (failure) return writePoseRound(businessMode, { ...now, skippedSimilar: skipped });
      const skippedSimilar = skipped.filter((each) => !used.includes(each));
      // The new revision makes the change visible even when `used` ends up the same, as when a
      // pool of one pose restarts.
      writePoseRound(businessMode, {
        used,
        signatures,
        skippedSimilar,
        photoCursor: true,
        revision: randomUuid(),
      });
    });
  if (!failure) return { picks, commit };
  // The look-alikes are saved before the refusal, so the next draw in sequence mode needn't
  // compare them again.
  if (similar.length > 0) await commit();
  throw new UserRefusal(failure);
}
