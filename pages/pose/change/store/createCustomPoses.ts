/*
 * Takes photos from upload through conversion to a confirmed pose, while a shared runtime keeps
 * the entries of those under way. Calls from the page start work and report its outcome as a
 * message. The runtime's subscriptions, which last from connect until its returned function is
 * called, bring entries and confirmed poses into the state. The methods that convert or confirm
 * therefore don't list the new pose themselves. Uploads and conversions share one operation slot,
 * whereas confirming is guarded by the page's busy flag.
 */
import type { MannequinConfirmationReceipt } from '../../../../contracts/pose/mannequinReceipts';
import { noMessage } from '../../../ui/Tone';
import { posePreparationPhase } from '../../mannequin/MannequinPreparation';
import { getPoseMannequinRuntime } from '../../mannequin/PoseMannequinRuntime';
import { MannequinTimeoutError } from '../../mannequin/prepareMannequin';
import { poseUploadProblem } from '../../mannequin/uploadPoseImages';
import { hasStatus } from '../submit/poseErrors';
import { MAX_POSE_SELECTION, receiptKey } from '../submit/poseSources';
import type { PoseContext } from './createPoseContext';
import type { PoseLibrary } from './createPoseLibrary';
import { conversionFailure, uploadCustomPoses } from './uploadCustomPoses';

const POSE_READY = '姿势已经就绪';
const PROCESSING = '正在处理姿势…';
const OTHERS_FIRST = '其他姿势正在处理，请稍后再试';
const AWAITS_CONFIRMATION = '原任务准备已完成，等待明确确认；确认可能扣 0.30 点。';

/** Turns photos into mannequins through the shared runtime, and shows what becomes of them. */
export function createCustomPoses(context: PoseContext, library: PoseLibrary) {
  const { api, get, set, say } = context;
  const runtime = () => getPoseMannequinRuntime(api);
  const entries = () => runtime().controller.readAll();
  /** The upload or continuation under way. */
  let operation: object | null = null;
  /** When the library was opened in which a photo was to become a pose, by the photo's asset id. */
  const askedIn = new Map<string, number | undefined>();
  // Undefined while the library is closed, so a photo sent then matches no later opening.
  const openedAt = () => get().dialog?.openedAt;

  // Runs for each pose that the runtime reports as confirmed, whoever asked for it. A file name is
  // known only if the photo still has a local tile, and a receipt that is listed already isn't
  // added twice.
  function applyConfirmedPose(receipt: MannequinConfirmationReceipt): void {
    const { conditionReceiptId: receiptId, referenceAssetId, conditionVersion } = receipt;
    const { localUploads, poseNames, readyPoses, dialog, mode } = get();
    const own = localUploads.find((tile) => tile.referenceAssetId === referenceAssetId);
    const isListed = readyPoses.some((pose) => pose.receiptId === receiptId);
    set({
      localUploads: localUploads.map((tile) =>
        tile.referenceAssetId === referenceAssetId ? { ...tile, receiptId, status: POSE_READY } : tile,
      ),
      poseNames: own ? { ...poseNames, [receiptId]: own.file.name } : poseNames,
      readyPoses: isListed ? readyPoses : [{ receiptId, referenceAssetId, conditionVersion }, ...readyPoses],
    });
    // A pose selects itself only in the same opening of the library in which it was asked for. If
    // the user has closed and reopened the library since, the times differ and the new selection
    // is left alone.
    const isAwaited = dialog && askedIn.get(referenceAssetId) === dialog.openedAt;
    if (mode === 'image' && isAwaited && dialog.selection.length < MAX_POSE_SELECTION) {
      library.patchDialog({ selection: [...new Set([...dialog.selection, receiptKey(receiptId)])] });
    }
  }

  function showPreparations(): void {
    const { controller, getSnapshot } = runtime();
    const preparations = getSnapshot().entries;
    // A ready entry is never overdue, however old, because it waits for the user and not for the
    // service.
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
    // The empty object serves as an identity. After an abort another operation may start while the
    // first still awaits; the first then finds a different object in the slot, so it stays silent
    // and doesn't free the slot of its successor.
    const own = {};
    operation = own;
    set({ isUploadingPoses: true, message: noMessage });
    const isCurrent = () => operation === own && context.isCurrent();
    try {
      await work(isCurrent);
    } catch (error) {
      if (isCurrent()) context.sayFailure(error);
    } finally {
      if (operation === own) endOperation();
    }
  }

  function endOperation(): void {
    operation = null;
    set({ isUploadingPoses: false });
  }

  /** Said until the photo is a pose, or has failed. */
  function sayMeanwhile(referenceAssetId: string, text: string): void {
    // The message must be set first, because keepWhile watches whichever message is present when
    // it is called.
    say(text);
    context.keepWhile(({ preparations }) =>
      preparations.some((entry) => entry.referenceAssetId === referenceAssetId),
    );
  }

  async function convertUploaded(referenceAssetId: string, isCurrent: () => boolean): Promise<void> {
    say(PROCESSING, 'working');
    try {
      // Three outcomes: a receipt means the pose is done, null that it is prepared but needs the
      // user's confirmation, and undefined that other poses occupy the runtime.
      const receipt = await runtime().convert(referenceAssetId);
      if (!isCurrent()) return;
      if (receipt) say(POSE_READY, 'success');
      else if (receipt === null) sayMeanwhile(referenceAssetId, AWAITS_CONFIRMATION);
      else say(OTHERS_FIRST);
    } catch (error) {
      if (!isCurrent()) return;
      // An entry that has outlived the error is still followed by the runtime, so the text speaks
      // of waiting and not of failure. Status 402 is the exception and is shown as a failure even
      // then.
      const isFollowed = entries().some((entry) => entry.referenceAssetId === referenceAssetId);
      if (error instanceof MannequinTimeoutError)
        sayMeanwhile(referenceAssetId, '处理超时，其他姿势可继续使用');
      else if (isFollowed && !hasStatus(error, 402))
        sayMeanwhile(referenceAssetId, '姿势正在处理，系统会自动查询结果。');
      else set({ message: conversionFailure(error) });
    }
  }

  /** The user's explicit confirmation, which is valid also after the window has passed. */
  async function confirmPreparedPose(referenceAssetId?: string): Promise<void> {
    // Without an asset id, the first ready entry is confirmed, as each entry is then compared with
    // its own id. Nothing happens when no entry is ready.
    if (get().busy || !context.isCurrent()) return;
    const id = entries().find(
      (entry) =>
        posePreparationPhase(entry) === 'ready' &&
        entry.referenceAssetId === (referenceAssetId ?? entry.referenceAssetId),
    )?.clientRequestId;
    if (!id) return;
    set({ busy: true });
    say(PROCESSING, 'working');
    try {
      if (await runtime().confirm(id)) say(POSE_READY, 'success');
      else say(OTHERS_FIRST);
    } catch (error) {
      const message = conversionFailure(error);
      set({ message: { ...message, text: `姿势确认暂未完成：${message.text}` } });
    } finally {
      set({ busy: false });
    }
  }

  async function lookUp(referenceAssetId: string): Promise<void> {
    const shared = runtime();
    say(PROCESSING, 'working');
    // The answer is for one asset, so only its first item counts. A missing answer leaves item
    // undefined, and the entry alone decides what is said.
    const [item] = (await shared.lookUp(referenceAssetId))?.items ?? [];
    // Read after the lookup, so that the branches below judge the entry as it stands now and not
    // as it was before the wait.
    const entry = shared.controller.readAll().find((each) => each.referenceAssetId === referenceAssetId);
    if (item?.state === 'error') context.sayFailure(item.error, '姿势查询暂不可用，原任务已保留：');
    else if (item?.state === 'receipt') say(POSE_READY, 'success');
    else if (item?.state === 'failed') say('姿势处理失败，请重新上传。', 'error');
    else if (!entry) say('没有待处理的姿势。', 'neutral');
    else if (entry.phase === 'confirming')
      sayMeanwhile(referenceAssetId, '上次姿势确认尚未返回结果，请稍后继续处理；不会重复提交扣点请求。');
    else
      sayMeanwhile(
        referenceAssetId,
        posePreparationPhase(entry) === 'ready' ? AWAITS_CONFIRMATION : '部分姿势正在处理',
      );
  }

  return {
    confirmPreparedPose,

    /** Follows the shared runtime until the returned function is called. */
    connect(): () => void {
      showPreparations();
      const subscriptions = [
        runtime().subscribe(showPreparations),
        runtime().onConfirmed(applyConfirmedPose),
      ];
      return () => {
        for (const unsubscribe of subscriptions) unsubscribe();
      };
    },

    /** Entries that the operation has written stay in the journal, where the runtime follows them. */
    abort(): void {
      // Frees the slot at once, which turns isCurrent false for the running work. Requests already
      // sent aren't cancelled; only their messages are dropped.
      endOperation();
      set({ localUploads: [] });
    },

    uploadCustomPoses(files: readonly File[]): Promise<void> {
      // Read before the upload starts. Read in the callback, it could name a library that was
      // opened in the meantime, and the pose would be selected there.
      const opened = openedAt();
      const onUploaded = (referenceAssetId: string) => askedIn.set(referenceAssetId, opened);
      return operate(poseUploadProblem(files), (isCurrent) =>
        uploadCustomPoses(files, context, runtime(), { isCurrent, onUploaded }),
      );
    },

    // Picks the next step from the entry: with none the photo is converted, a ready one is
    // confirmed, and any other is only looked up, so that work under way isn't started a second
    // time.
    async resumeUploadedPose(referenceAssetId: string): Promise<void> {
      const isReady = get().readyPoses.some((pose) => pose.referenceAssetId === referenceAssetId);
      if (operation || isReady || get().busy || !context.isCurrent()) return;
      askedIn.set(referenceAssetId, openedAt());
      const entry = entries().find((each) => each.referenceAssetId === referenceAssetId);
      if (!entry) return operate('', (isCurrent) => convertUploaded(referenceAssetId, isCurrent));
      if (posePreparationPhase(entry) === 'ready') return confirmPreparedPose(referenceAssetId);
      await lookUp(referenceAssetId).catch((error) => context.sayFailure(error, '姿势处理暂未完成：'));
    },

    removeLocalPoseUpload(id: string): void {
      const { busy, localUploads } = get();
      // Only a tile without a receipt can be removed; one that has become a pose stays. The
      // runtime isn't told, so an entry of the photo lives on.
      if (!busy)
        set({
          localUploads: localUploads.filter((tile) => tile.id !== id || tile.receiptId),
          message: noMessage,
        });
    },
  };
}
