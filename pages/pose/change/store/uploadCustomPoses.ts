import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import type { MannequinConfirmationReceipt } from '../../../../contracts/pose/mannequinReceipts';
import { POSE_PHOTO_MAX_BYTES, POSE_PHOTO_TYPES } from '../../../../contracts/pose/poseAssets';
import { randomUuid } from '../../../base/requestIds';
import { settleWithConcurrency } from '../../../base/runWithConcurrency';
import type { Message } from '../../../ui/Tone';
import { uploadPoseOriginal } from '../../library/poseFiles';
import type { PoseMannequinRuntime } from '../../mannequin/PoseMannequinRuntime';
import {
  MannequinTimeoutError,
  prepareMannequin,
  sendMannequinConfirmation,
} from '../../mannequin/prepareMannequin';
import { MAX_POSE_UPLOADS } from '../../mannequin/uploadPoseImages';
import { loadUploadedPosePage } from '../library/studioListings';
import { hasStatus, poseErrorText, poseFailure, RECONNECTING } from '../submit/poseErrors';
import { receiptKey } from '../submit/poseSources';
import type { PoseContext } from './createPoseContext';
import type { LocalPoseUpload } from './PoseState';

export function customPoseFilesProblem(files: readonly File[]): string {
  if (files.length > MAX_POSE_UPLOADS) return '一次最多上传 10 张姿势参考图；其余请下一次选择。';
  const areUsable = files.every(
    ({ type, size }) => POSE_PHOTO_TYPES.includes(type) && size <= POSE_PHOTO_MAX_BYTES,
  );
  return areUsable ? '' : '参考图须为 JPEG、PNG 或 AVIF，且每张不超过 20 MiB。';
}

export const conversionFailure = (error: unknown): Message => ({
  ...poseFailure(error),
  ...(hasStatus(error, 402) && { text: '余额不足，姿势原图已保存；充值后可继续处理。' }),
});

/**
 * Uploads and prepares five photos at a time, then confirms them one after the other, so that a repeated pose is
 * recognised in upload order.
 */
export async function uploadCustomPoses(
  files: readonly File[],
  context: PoseContext,
  runtime: PoseMannequinRuntime,
  isCurrent: () => boolean,
): Promise<void> {
  const { api, get, set } = context;
  const { controller } = runtime;
  const tiles = files.map((file): LocalPoseUpload => ({ id: randomUuid(), file, status: '等待处理' }));
  const notes: string[] = [];

  function update({ id }: LocalPoseUpload, fields: Partial<LocalPoseUpload>): void {
    if (!isCurrent()) return;
    set({ localUploads: get().localUploads.map((tile) => (tile.id === id ? { ...tile, ...fields } : tile)) });
  }

  function note(text: string): void {
    notes.push(text);
    if (isCurrent()) context.say(notes.join('；'));
  }

  async function prepare(tile: LocalPoseUpload): Promise<void> {
    try {
      if (!isCurrent()) throw new UserRefusal('参考图操作已停止');
      update(tile, { status: '上传姿势原图' });
      const { referenceAssetId } = await uploadPoseOriginal(tile.file, api.uploadPoseAsset);
      set({ deletedAssetIds: get().deletedAssetIds.filter((id) => id !== referenceAssetId) });
      update(tile, { status: '正在处理姿势', referenceAssetId });
      const onStatus = (status: string) =>
        update(tile, { status: status === 'unknown' ? '处理状态待确认' : '正在处理姿势' });
      await prepareMannequin(
        { clientRequestId: tile.id, referenceAssetId },
        { api, controller, isCurrent, onStatus },
      );
    } catch (error) {
      update(tile, {
        status: error instanceof MannequinTimeoutError ? error.message : `处理失败：${poseErrorText(error)}`,
      });
      throw error;
    }
  }

  const taken = new Set([...get().selection, ...(get().dialog?.selection ?? [])]);

  function take(tile: LocalPoseUpload, receipt: MannequinConfirmationReceipt, place: number): void {
    const { conditionReceiptId: receiptId, cached, chargedPoints } = receipt;
    const isRepeated = taken.has(receiptKey(receiptId));
    taken.add(receiptKey(receiptId));
    runtime.reportConfirmed({ clientRequestId: tile.id, receipt });
    if (!isRepeated) return;
    const charge = cached ? '已免费复用' : `本次实扣 ${chargedPoints} 点`;
    update(tile, { receiptId, status: `重复姿势，${charge}；同一姿势只计 1 张` });
    note(`第 ${place} 张与已选姿势相同：${charge}，同一姿势只计 1 张；如需更多成品请另选不同参考图。`);
  }

  async function confirm(tile: LocalPoseUpload, place: number): Promise<void> {
    try {
      const request = controller.beginAutomaticConfirmation(tile.id, randomUuid());
      if (request)
        return take(tile, await sendMannequinConfirmation(tile.id, request, { api, controller }), place);
      update(tile, { status: '原任务准备已完成，等待明确确认' });
      note(`第 ${place} 张已超过自动确认期限；请明确确认转换，系统不会自动扣点。`);
    } catch (error) {
      const isOpen = controller
        .readAll()
        .some((entry) => entry.clientRequestId === tile.id && entry.phase === 'confirming');
      const status = isOpen ? RECONNECTING : `处理失败：${conversionFailure(error).text}`;
      update(tile, { status });
      note(`第 ${place} 张${status}`);
    }
  }

  set({ localUploads: [...get().localUploads, ...tiles] });
  const releases = tiles.map(({ id }) => controller.claim(id));
  const prepared = await settleWithConcurrency(tiles, 5, prepare);
  for (const [index, tile] of tiles.entries()) {
    const outcome = prepared[index];
    const place = index + 1;
    if (outcome?.status === 'rejected') {
      const isLate = outcome.reason instanceof MannequinTimeoutError;
      note(
        isLate
          ? `第 ${place} 张处理超时，其他姿势可继续使用`
          : `第 ${place} 张处理失败：${poseErrorText(outcome.reason)}`,
      );
    } else if (isCurrent()) await confirm(tile, place);
    releases[index]?.();
  }

  if (!isCurrent()) return;
  await loadUploadedPosePage(api).then(
    ({ items, cursor }) => set({ uploadedPoses: items, uploadedCursor: cursor }),
    (error) => note(`云端原图列表刷新失败：${poseErrorText(error)}`),
  );
}
