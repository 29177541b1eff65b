/*
 * Gives each pose source a string key by which sources are compared and deduplicated, and draws
 * random distinct sources by it for smart mode.
 */
import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import type { PoseSource } from '../../../../contracts/pose/poseRequests';

export const MAX_POSE_SELECTION = 10;

/** Selection keys name a library template or the receipt of a confirmed mannequin. */
export const templateKey = (templateId: string): string => `template:${templateId}`;
export const receiptKey = (receiptId: string): string => `receipt:${receiptId}`;

/**
 * A template id wins over a receipt id, and the depth receipt counts only when both are lacking.
 */
export function poseSourceKey({ templateId, conditionReceiptId, depthReceiptId }: PoseSource): string {
  if (templateId) return templateKey(templateId);
  return conditionReceiptId ? receiptKey(conditionReceiptId) : `legacy-depth:${depthReceiptId}`;
}

/**
 * Cuts at the first colon only, so an id that itself contains colons comes back whole.
 */
export function poseSourceOfKey(key: string): PoseSource {
  const id = key.slice(key.indexOf(':') + 1);
  return key.startsWith('template:') ? { templateId: id } : { conditionReceiptId: id };
}

export type SmartPoseSource = 'system' | 'mine';

/** Draws distinct poses for smart mode. */
export function pickSmartPoseSources(
  sourceMode: SmartPoseSource,
  candidates: readonly PoseSource[],
  count: number,
  random = Math.random,
): PoseSource[] {
  if (!Number.isInteger(count) || count < 1 || count > 5) throw new RangeError('智能换姿数量须为 1–5 张');
  // Duplicates go before the count is checked, or a pose listed twice could be drawn twice.
  const left = [...new Map(candidates.map((source) => [poseSourceKey(source), source])).values()];
  if (left.length < count) {
    const label = sourceMode === 'system' ? '系统姿势' : '我的姿势';
    throw new UserRefusal(`${label}可用素材只有 ${left.length} 张，不足 ${count} 张，请减少张数或切换来源`);
  }
  // Each draw takes its pose out of `left`. With 4 left, a random 0.6 gives index 2, and the next
  // draw chooses among 3.
  return Array.from({ length: count }).flatMap(() => left.splice(Math.floor(random() * left.length), 1));
}
