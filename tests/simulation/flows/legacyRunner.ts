/*
 * Simulates users of the older generation runner, once for each of two pages that share the same
 * behaviour. Starting a history draws one batch size per account and creates an in-memory receipt
 * store, both of which outlive the opened pages. Opening a page plugs that store into the shared
 * database object and then starts a runner, which `act` moves on by one action at a time. What is
 * unfinished, charged or due is judged by comparing the runner's state and the receipts with the
 * tasks that the service has been paid for.
 */
import { makeClientRequestId } from '../../../pages/base/requestIds';
import { buildPoseGenerationTask } from '../../../pages/pose/generation/buildPoseGenerationTask';
import { emptyDraft } from '../../../pages/pose/generation/poseGenerationDraft';
import { LegacyGenerationRunner } from '../../../pages/pose/runner/LegacyGenerationRunner';
import type { LegacyRunnerPage } from '../../../pages/tasks/pose-receipts/legacyJournal';
import type { PoseTerminalReceipt } from '../../../pages/tasks/pose-receipts/PoseTerminalReceipt';
import { type PoseTerminalDb, poseTerminalDb } from '../../../pages/tasks/pose-receipts/poseTerminalDb';
import type { GenerationTask } from '../../../pages/tasks/records/GenerationTask';
import { ACCOUNTS, type Flow, type SignIn } from '../Flow';

const MODELS = ['image_gpt', 'image_nanoBanana2', 'image_nanoBanana2_1', 'image_vessa2_5'] as const;

/**
 * The tasks of a batch share one batch id, while each gets a request id of its own. A size of 3
 * gives the indexes 0 to 2, the garment output numbers 1 to 3 and the pair ids '0' to '2'.
 */
function buildBatch(
  page: LegacyRunnerPage,
  { session }: SignIn,
  model: (typeof MODELS)[number],
  size: number,
): GenerationTask[] {
  const batchId = makeClientRequestId('batch');
  return Array.from({ length: size }, (_, index) => {
    const task = buildPoseGenerationTask({
      session,
      batchId,
      index,
      businessMode: 'domestic',
      id: makeClientRequestId('job'),
      outputDir: '/out',
      draft: { ...emptyDraft, settings: { ...emptyDraft.settings, model, prompt: '自然光' } },
      garment: { assetId: 'dress', name: 'dress' },
      garmentOutputNumber: index + 1,
      pose: { templateId: 'stand', name: '站姿' },
      references: ['model', 'garment', 'pose'].map((name) => ({ url: `https://photos.test/${name}` })),
    });
    return { ...task, page, details: { ...task.details, outfitPairId: String(index), outfitFaceId: 'face' } };
  });
}

/** Each account starts one batch, continues or cancels what a restart left unsent, and retries failed saves. */
const runnerFlow = (name: string, page: LegacyRunnerPage): Flow => ({
  name,
  histories: 60,
  start({ chance, service, storage }) {
    // An entry is removed once its batch is submitted. The map belongs to the history and not to
    // an opened page, so reopening the page doesn't start a second batch.
    const sizes = new Map(ACCOUNTS.map((account) => [account, chance.between(1, 6)]));
    const receipts = new Map<string, PoseTerminalReceipt>();
    // Strict transactions are on disk when they end.
    const database: PoseTerminalDb = {
      // Hands out copies, so a reader that changes the list or its receipts leaves the stored ones
      // as they were.
      readAll: async () => structuredClone([...receipts.values()]),
      read: async (key) => receipts.get(key),
      async put(receipt) {
        // Throws before the map is touched, so the previous receipt for this key survives a failed
        // write.
        if (storage.isDiskFull) throw new Error('The disk is full');
        receipts.set(receipt.key, receipt);
      },
    };
    // The map is keyed by receipt key, so finding a receipt by its request id takes a search. The
    // result is undefined without a receipt.
    const phaseOf = (id: string) => [...receipts.values()].find((receipt) => receipt.id === id)?.phase;
    return {
      open(signIn) {
        // Replaces the methods on the object that `poseTerminalDb()` returns, which has to happen
        // before the runner starts and reads its receipts.
        Object.assign(poseTerminalDb(), database);
        const runner = new LegacyGenerationRunner({
          apiClient: signIn.api,
          businessMode: 'domestic',
          page,
          draftRevisionRef: { current: 0 },
        });
        runner.start();
        // Both accounts write into the same map, so the scope keeps one user from retrying or
        // waiting for the saves of the other.
        const unsaved = () =>
          [...receipts.values()].filter(
            ({ accountScope, phase }) =>
              accountScope === `actor-${signIn.session.actor_user_id}` &&
              ['result_ready', 'save_failed'].includes(phase),
          );
        return {
          // Takes at most one action, in this order: the first batch, the unsent rest of a batch,
          // cancelling when a request is unconfirmed, and otherwise recovery of the results not
          // yet saved.
          act() {
            const { busy, pending, resumable } = runner.getState();
            const size = sizes.get(signIn.account);
            if (busy) return;
            // Comes after the check for a busy runner, since a size removed earlier would be lost
            // without a batch.
            sizes.delete(signIn.account);
            if (size)
              void runner.submitTasks(async () => buildBatch(page, signIn, chance.pick([...MODELS]), size));
            else if (resumable.length > 0) void runner.continueUnsubmitted();
            else if (pending.some((task) => task.generationSubmissionState === 'unconfirmed'))
              void runner.cancelPending();
            else void runner.recoverPending(unsaved().map(({ id }) => id));
          },
          unfinished() {
            // A pending request without a task id still counts as open if the service was paid for
            // it, because its result has yet to reach the runner.
            const paid = new Set(service.paidTasks().map(({ clientRequestId }) => clientRequestId));
            // A request that never arrived is looked up for days.
            const open = runner
              .getState()
              .pending.filter(
                ({ id, taskId, generationSubmissionState: state }) =>
                  state !== 'support_required' && (taskId || paid.has(id)),
              );
            const waiting = [
              ...open.map(({ id, status }) => `${id} stays ${status}`),
              ...unsaved().map(({ id }) => `${id} is not saved`),
            ];
            // A busy runner hides the detailed list, which may change before it is done.
            return runner.getState().busy ? ['the runner is busy'] : waiting;
          },
          close: () => runner.stop(),
        };
      },
      // Has one entry per paid task, so a request that was paid twice shows up as a repeated id.
      charged: () => service.paidTasks().map(({ clientRequestId }) => clientRequestId),
      // An interrupted pose save is never repeated: the user checks the folder.
      due: () =>
        service
          .paidTasks()
          .filter(({ clientRequestId }) => phaseOf(clientRequestId) !== 'saving')
          .flatMap(({ outputs }) => outputs.filter(({ failed }) => !failed).map(({ url }) => url)),
      bridge: () => ({ localPreviewExists: async () => true }),
    };
  },
});

export const outfitRunner = runnerFlow('outfitRunner', 'outfit_batch');
export const poseRunner = runnerFlow('poseRunner', 'pose_generation');
