import type { MannequinConfirmationReceipt } from '../../../../contracts/pose/mannequinReceipts';
import { randomUuid } from '../../../base/requestIds';
import { wait } from '../../../base/wait';
import { noMessage } from '../../../ui/Tone';
import { posePreparationPhase } from '../../mannequin/MannequinPreparation';
import { getPoseMannequinRuntime } from '../../mannequin/PoseMannequinRuntime';
import {
  MannequinTimeoutError,
  prepareMannequin,
  sendMannequinConfirmation,
} from '../../mannequin/prepareMannequin';
import { hasStatus } from '../submit/poseErrors';
import { MAX_POSE_SELECTION, receiptKey } from '../submit/poseSources';
import type { PoseContext } from './createPoseContext';
import type { PoseLibrary } from './createPoseLibrary';
import { conversionFailure, customPoseFilesProblem, uploadCustomPoses } from './uploadCustomPoses';

const CLAIM_TRIES = 25;
const CLAIM_PAUSE_MS = 200;
const POSE_READY = '姿势已经就绪';
const PROCESSING = '正在处理姿势…';
const AWAITS_CONFIRMATION = '原任务准备已完成，等待明确确认；确认可能扣 0.30 点。';

/** This page's steps for turning photos into mannequins. The shared runtime recovers what they leave open. */
export function createCustomPoses(context: PoseContext, library: PoseLibrary) {
  const { api, get, set, say } = context;
  const runtime = () => getPoseMannequinRuntime(api);
  const entries = () => runtime().controller.readAll();
  /** The upload or continuation under way. */
  let operation: object | null = null;

  function applyConfirmedPose(clientRequestId: string, receipt: MannequinConfirmationReceipt): void {
    const { conditionReceiptId: receiptId, referenceAssetId, conditionVersion } = receipt;
    const { localUploads, poseNames, readyPoses, dialog, mode } = get();
    const own = localUploads.find(
      (tile) => tile.id === clientRequestId || tile.referenceAssetId === referenceAssetId,
    );
    const isListed = readyPoses.some((pose) => pose.receiptId === receiptId);
    set({
      localUploads: localUploads.map((tile) =>
        tile.referenceAssetId === referenceAssetId ? { ...tile, receiptId, status: POSE_READY } : tile,
      ),
      poseNames: own ? { ...poseNames, [receiptId]: own.file.name } : poseNames,
      readyPoses: isListed ? readyPoses : [{ receiptId, referenceAssetId, conditionVersion }, ...readyPoses],
    });
    if (mode === 'image' && dialog && dialog.selection.length < MAX_POSE_SELECTION) {
      library.patchDialog({ selection: [...new Set([...dialog.selection, receiptKey(receiptId)])] });
    }
  }

  function showPreparations(): void {
    const { controller, getSnapshot } = runtime();
    const preparations = getSnapshot().entries;
    const hasOverduePreparation = preparations.some(
      (entry) => controller.isTimedOut(entry.clientRequestId) && posePreparationPhase(entry) !== 'ready',
    );
    set({ preparations, hasOverduePreparation });
  }

  /** Runs one upload or continuation at a time, until it ends or is aborted. */
  async function operate(problem: string, work: (isCurrent: () => boolean) => Promise<void>): Promise<void> {
    if (operation || !context.isCurrent() || get().mode === 'text') return;
    const isOffered = get().capabilities?.mannequinPreparation?.enabled === true;
    if (!isOffered || problem)
      return say(isOffered ? problem : '当前账号的人偶姿势准备暂不可用，请稍后重试。');
    const own = {};
    operation = own;
    set({ isUploadingPoses: true, message: noMessage });
    await work(() => operation === own && context.isCurrent()).finally(
      () => operation === own && endOperation(),
    );
  }

  function endOperation(): void {
    operation = null;
    set({ isUploadingPoses: false });
  }

  async function sendConfirmation(
    clientRequestId: string,
    request: Parameters<typeof sendMannequinConfirmation>[1],
  ) {
    const shared = runtime();
    const receipt = await sendMannequinConfirmation(clientRequestId, request, {
      api,
      controller: shared.controller,
    });
    shared.reportConfirmed({ clientRequestId, receipt });
    say(POSE_READY, 'success');
  }

  async function convertUploaded(referenceAssetId: string, isCurrent: () => boolean): Promise<void> {
    const { controller } = runtime();
    const clientRequestId = randomUuid();
    const release = controller.claim(clientRequestId);
    const onStatus = (status: string) =>
      say(status === 'unknown' ? '姿势处理状态待确认…' : PROCESSING, 'working');
    try {
      say(PROCESSING, 'working');
      await prepareMannequin({ clientRequestId, referenceAssetId }, { api, controller, isCurrent, onStatus });
      const request = controller.beginAutomaticConfirmation(clientRequestId, randomUuid());
      if (request) await sendConfirmation(clientRequestId, request);
      else say(AWAITS_CONFIRMATION);
    } catch (error) {
      if (!isCurrent()) return;
      const isFollowed = controller.readAll().some((entry) => entry.clientRequestId === clientRequestId);
      if (error instanceof MannequinTimeoutError) say('处理超时，其他姿势可继续使用');
      else if (isFollowed && !hasStatus(error, 402)) say('姿势正在处理，系统会自动查询结果。');
      else set({ message: conversionFailure(error) });
    } finally {
      release?.();
    }
  }

  /** The user's explicit confirmation, which is valid also after the window has passed. */
  async function confirmPreparedPose(referenceAssetId?: string): Promise<void> {
    if (get().busy || !context.isCurrent()) return;
    const { controller } = runtime();
    const id = entries().find(
      (entry) =>
        posePreparationPhase(entry) === 'ready' &&
        entry.referenceAssetId === (referenceAssetId ?? entry.referenceAssetId),
    )?.clientRequestId;
    if (!id) return;
    set({ busy: true });
    say(PROCESSING, 'working');
    // A recovery pass holds an entry for one lookup, which must not swallow the press.
    let release = controller.claim(id);
    for (let tries = 0; !release && tries < CLAIM_TRIES; tries += 1) {
      await wait(CLAIM_PAUSE_MS);
      release = controller.claim(id);
    }
    try {
      const recovered = release && (await controller.recover(id));
      if (recovered?.preparation?.status !== 'ready') say('姿势正在处理');
      else await sendConfirmation(id, controller.beginConfirmation(id, randomUuid()));
    } catch (error) {
      const message = conversionFailure(error);
      set({ message: { ...message, text: `姿势确认暂未完成：${message.text}` } });
    } finally {
      release?.();
      set({ busy: false });
    }
  }

  async function lookUp(referenceAssetId: string): Promise<void> {
    const shared = runtime();
    say(PROCESSING, 'working');
    const [item] = (await shared.lookUp(referenceAssetId))?.items ?? [];
    const entry = shared.controller.readAll().find((each) => each.referenceAssetId === referenceAssetId);
    if (item?.state === 'error') context.sayFailure(item.error, '姿势查询暂不可用，原任务已保留：');
    else if (item?.state === 'receipt') say(POSE_READY, 'success');
    else if (item?.state === 'failed') say('姿势处理失败，请重新上传。', 'error');
    else if (!entry) say('没有待处理的姿势。', 'neutral');
    else if (entry.phase === 'confirming')
      say('上次姿势确认尚未返回结果，请稍后继续处理；不会重复提交扣点请求。');
    else say(posePreparationPhase(entry) === 'ready' ? AWAITS_CONFIRMATION : '部分姿势正在处理');
  }

  return {
    confirmPreparedPose,

    /** Follows the shared runtime until the returned function is called. */
    connect(): () => void {
      showPreparations();
      const subscriptions = [
        runtime().subscribe(showPreparations),
        runtime().onConfirmed(({ clientRequestId, receipt }) => applyConfirmedPose(clientRequestId, receipt)),
      ];
      return () => {
        for (const unsubscribe of subscriptions) unsubscribe();
      };
    },

    /** Entries that the operation has written stay in the journal, where the runtime follows them. */
    abort(): void {
      endOperation();
      set({ localUploads: [] });
    },

    uploadCustomPoses: (files: readonly File[]) =>
      operate(customPoseFilesProblem(files), (isCurrent) =>
        uploadCustomPoses(files, context, runtime(), isCurrent),
      ),

    async resumeUploadedPose(referenceAssetId: string): Promise<void> {
      const isReady = get().readyPoses.some((pose) => pose.referenceAssetId === referenceAssetId);
      if (operation || isReady || get().busy || !context.isCurrent()) return;
      const entry = entries().find((each) => each.referenceAssetId === referenceAssetId);
      if (!entry) return operate('', (isCurrent) => convertUploaded(referenceAssetId, isCurrent));
      if (posePreparationPhase(entry) === 'ready') return confirmPreparedPose(referenceAssetId);
      await lookUp(referenceAssetId).catch((error) => context.sayFailure(error, '姿势处理暂未完成：'));
    },

    removeLocalPoseUpload(id: string): void {
      const { busy, localUploads } = get();
      if (!busy)
        set({
          localUploads: localUploads.filter((tile) => tile.id !== id || tile.receiptId),
          message: noMessage,
        });
    },
  };
}
