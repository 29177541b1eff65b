/*
 * Gives each output picture of a batch a pose from the pool. Poses are identified by a checked
 * `source:id` key, which also merges duplicates. Sequence mode walks the pool in order and wraps
 * around, while random mode draws against `cycle`, a set that the caller may pass in to carry a
 * round over several batches.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { asPlainObject } from '../../../contracts/values/records';

export type PosePoolEntry =
  | { source?: 'system'; templateId: string; name: string }
  | { source: 'custom'; assetId: string; name: string };
export type PoseMode = 'random' | 'sequence';

export function poseKey(entry: PosePoolEntry): string {
  const { name, source = 'system', assetId, templateId } = asPlainObject(entry);
  if (typeof name !== 'string') throw new UserRefusal('姿势条目信息无效');
  if (source !== 'system' && source !== 'custom') throw new UserRefusal('姿势来源无效');
  // An entry must have the id that fits its source and must not have the other one. { templateId:
  // 't1', name: 'x' } gives `system:t1`.
  const [id, other] = source === 'custom' ? [assetId, templateId] : [templateId, assetId];
  if (typeof id !== 'string' || !id || id !== id.trim() || other !== undefined)
    throw new UserRefusal('姿势条目标识无效');
  return `${source}:${id}`;
}

export const indexPoses = (poses: readonly PosePoolEntry[]) =>
  new Map(poses.map((pose) => [poseKey(pose), pose]));

/** One pose per output. Random mode updates `cycle`, and repeats no pose until all have been used. */
export function assignPoses(
  poses: readonly PosePoolEntry[],
  mode: PoseMode,
  count: number,
  cycle = new Set<string>(),
  random = Math.random,
): PosePoolEntry[] {
  if (!Number.isInteger(count) || count < 1 || count > 100) throw new UserRefusal('每批请选择 1–100 张图片');
  const index = indexPoses(poses);
  const keys = [...index.keys()];
  if (keys.length === 0) throw new UserRefusal('请先绑定至少一个姿势参考');
  // Keys that have left the pool must go first, because `draw` recognises a finished round by
  // comparing the set's size with the number of keys.
  for (const key of cycle) if (!index.has(key)) cycle.delete(key);
  const picked = new Set<string>();
  let previous = [...cycle].at(-1);
  const draw = () => {
    // `cycle` spans batches and `picked` only this one. With a to e in the pool and a, b, c used,
    // a batch of 3 draws d and e, clears `cycle`, and then takes one of a, b, c because d and e
    // are already picked.
    for (const set of [cycle, picked]) if (set.size === keys.length) set.clear();
    const unused = keys.filter((key) => !cycle.has(key));
    const fresh = unused.filter((key) => !picked.has(key));
    const open = fresh.length > 0 ? fresh : unused;
    // Avoids the same pose twice in a row, also across the start of a new round, unless it is the
    // only one open.
    const candidates = open.length > 1 ? open.filter((key) => key !== previous) : open;
    previous = candidates[Math.floor(random() * candidates.length)];
    if (!previous) throw new UserRefusal('随机分配暂不可用');
    cycle.add(previous);
    picked.add(previous);
    return previous;
  };
  return Array.from({ length: count }, (_, place) =>
    mode === 'random' ? draw() : keys[place % keys.length],
  ).flatMap((key = '') => index.get(key) ?? []);
}
