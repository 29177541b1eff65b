import { saysSubaccountLimit } from '../../../../contracts/errors/describeHttpError';
import type { MannequinConfirmationReceipt } from '../../../../contracts/pose/mannequinReceipts';
import { randomUuid } from '../../../base/requestIds';
import type { Message } from '../../../ui/Tone';
import type { PoseMannequinRuntime } from '../../mannequin/PoseMannequinRuntime';
import { MannequinTimeoutError } from '../../mannequin/prepareMannequin';
import type { PoseUploadOutcome } from '../../mannequin/uploadPoseImages';
import { loadUploadedPosePage } from '../library/studioListings';
import { hasStatus, poseErrorText, poseFailure, RECONNECTING } from '../submit/poseErrors';
import { receiptKey } from '../submit/poseSources';
import type { PoseContext } from './createPoseContext';
import type { LocalPoseUpload } from './PoseState';

export function conversionFailure(error: unknown): Message {
  const said = poseFailure(error);
  if (!hasStatus(error, 402) || saysSubaccountLimit(said.text)) return said;
  return { ...said, text: '余额不足，姿势原图已保存；充值后可继续处理。' };
}

const STEPS: Record<string, string> = { uploading: '上传姿势原图', unknown: '处理状态待确认' };

/** Uploads and converts photos, and shows on a tile for each how far it has come. */
export async function uploadCustomPoses(
  files: readonly File[],
  { api, get, set, say }: PoseContext,
  runtime: PoseMannequinRuntime,
  { isCurrent, onUploaded }: { isCurrent(): boolean; onUploaded(referenceAssetId: string): void },
): Promise<void> {
  const tiles = files.map((file): LocalPoseUpload => ({ id: randomUuid(), file, status: '等待处理' }));
  const notes: string[] = [];
  const taken = new Set([...get().selection, ...(get().dialog?.selection ?? [])]);
  /** Equal photos share a receipt, which was charged once. */
  const settled = new Set<MannequinConfirmationReceipt>();

  function update(index: number, fields: Partial<LocalPoseUpload>): void {
    if (!isCurrent()) return;
    const isOwn = ({ id }: LocalPoseUpload) => id === tiles[index]?.id;
    set({ localUploads: get().localUploads.map((tile) => (isOwn(tile) ? { ...tile, ...fields } : tile)) });
  }

  function note(text: string): void {
    notes.push(text);
    if (isCurrent()) say(notes.join('；'));
  }

  function fail(index: number, assetId: string | undefined, error: unknown): void {
    const isConfirming = runtime.controller
      .readAll()
      .some((entry) => entry.referenceAssetId === assetId && entry.phase === 'confirming');
    const status = isConfirming ? RECONNECTING : `处理失败：${conversionFailure(error).text}`;
    const isLate = error instanceof MannequinTimeoutError;
    update(index, { status: isLate ? error.message : status });
    note(`第 ${index + 1} 张${isLate ? '处理超时，其他姿势可继续使用' : status}`);
  }

  function settle(index: number, { assetId, receipt, skipped, error }: PoseUploadOutcome): void {
    const place = `第 ${index + 1} 张`;
    if (error) fail(index, assetId, error);
    else if (skipped) update(index, { status: '正在处理姿势' });
    else if (!receipt) {
      update(index, { status: '原任务准备已完成，等待明确确认' });
      note(`${place}已超过自动确认期限；请明确确认转换，系统不会自动扣点。`);
    }
    if (!receipt) return;
    const { conditionReceiptId: receiptId, cached, chargedPoints } = receipt;
    const isRepeated = taken.has(receiptKey(receiptId));
    const isFree = cached || settled.has(receipt);
    taken.add(receiptKey(receiptId));
    settled.add(receipt);
    if (!isRepeated) return;
    const charge = isFree ? '已免费复用' : `本次实扣 ${chargedPoints} 点`;
    update(index, { receiptId, status: `重复姿势，${charge}；同一姿势只计 1 张` });
    note(`${place}与已选姿势相同：${charge}，同一姿势只计 1 张；如需更多成品请另选不同参考图。`);
  }

  set({ localUploads: [...get().localUploads, ...tiles] });
  const outcomes = await runtime.upload(files, [], {
    onStep(index, step, referenceAssetId) {
      set({ deletedAssetIds: get().deletedAssetIds.filter((id) => id !== referenceAssetId) });
      update(index, { status: STEPS[step] ?? '正在处理姿势', referenceAssetId });
      if (referenceAssetId) onUploaded(referenceAssetId);
    },
    onSettled: settle,
  });
  if (!isCurrent()) return;
  if (!outcomes) {
    set({ localUploads: get().localUploads.filter(({ id }) => !tiles.some((tile) => tile.id === id)) });
    return say('其他姿势正在处理，请稍后再上传');
  }
  await loadUploadedPosePage(api).then(
    ({ items, cursor }) => set({ uploadedPoses: items, uploadedCursor: cursor }),
    (error) => note(`云端原图列表刷新失败：${poseErrorText(error)}`),
  );
}
