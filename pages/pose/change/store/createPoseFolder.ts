/*
 * Keeps the plan of a folder batch from the picking of the folder until its jobs have been sent
 * and followed up. A stored plan is shown again on creation, and each folder read later is checked
 * against it. A run renews that plan or makes a new one, and the batch runner's changes flow back
 * into the plan and the cards. While it lasts, journal updates are skipped and refusals only
 * collected, to be applied and saved at its end.
 */
import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import { surroundings } from '../../../base/surroundings';
import { noMessage } from '../../../ui/Tone';
import { hasPendingDuplicatePose } from '../submit/hasPendingDuplicatePose';
import { poseErrorText } from '../submit/poseErrors';
import {
  createPoseFolderBatchStore,
  isPlanExhausted,
  jobAfterEntry,
  type PoseFolderBatch,
  type PoseFolderJob,
  planPoseFolderBatch,
  poseFolderMismatch,
  renewUnsentJobs,
  settingsOfRequest,
} from '../submit/poseFolderBatch';
import { requestIdOf } from '../submit/posePendingJournal';
import type { PoseSubmitter } from '../submit/poseSubmitters';
import { runPoseFolderBatch } from '../submit/runPoseFolderBatch';
import { isFolderPicture, scanPoseFolder } from '../submit/scanPoseFolder';
import type { PoseContext } from './createPoseContext';
import type { PoseForm } from './createPoseForm';
import type { PoseState } from './PoseState';
import { chosenPoseSources, knownStatuses, modeDraft, planPictures } from './poseDraft';
import { cardsOfPlan, changedCards, upsertPoseTaskCards } from './poseTaskCards';

export type PoseFolder = ReturnType<typeof createPoseFolder>;

/**
 * A plan can be replaced only when it is exhausted or the last folder read didn't go with it;
 * otherwise a new run continues it.
 */
export const canStartNewBatch = (state: PoseState): boolean =>
  state.plan !== null && !state.busy && (state.isPlanExhausted || state.hasFolderMismatch);

/** The picked folder and the stored plan of its batch. */
export function createPoseFolder(context: PoseContext, form: PoseForm, scan = scanPoseFolder) {
  const { accountScope, pending, get, set, say } = context;
  const stored = createPoseFolderBatchStore(accountScope);
  // Numbers the folder reads, so that only the newest may write its result or its error.
  let readNumber = 0;
  let isRunning = false;
  /** By request id, what lookups have found out during the run. */
  const refusals = new Map<string, string>();

  // Exhaustion depends on the clock as well as on the jobs, so it is worked out anew whenever a
  // plan is shown.
  const showPlan = (plan: PoseFolderBatch | null) =>
    set({ plan, isPlanExhausted: plan !== null && isPlanExhausted(plan, surroundings.now()) });

  /** Outside a run, which owns the plan. */
  function changeJobs(change: (job: PoseFolderJob) => PoseFolderJob): void {
    const { plan } = get();
    if (!plan || isRunning) return;
    const jobs = plan.jobs.map(change);
    // Jobs are compared by identity, so a change function must return the same object for a job it
    // leaves alone. The state is then written only for a real change, or when time alone has
    // changed whether the plan is exhausted.
    if (jobs.some((job, index) => job !== plan.jobs[index])) showPlan({ ...plan, jobs });
    else if (isPlanExhausted(plan, surroundings.now()) !== get().isPlanExhausted) showPlan(plan);
  }

  /** The reasons of refused jobs are only here. Without them a restart shows these jobs as unsent, which is as true. */
  function keepFailures(): void {
    changeJobs((job) => {
      // A job that has a task was accepted after all, so a refusal noted for it is ignored.
      const error = refusals.get(job.clientRequestId);
      return error === undefined || job.mainTaskId
        ? job
        : { ...job, status: 'failed', error, unknownSince: undefined };
    });
    refusals.clear();
    // Read again, because changeJobs may just have put a new plan into the state.
    const { plan } = get();
    try {
      if (plan && context.isCurrent()) stored.save(plan);
    } catch {}
  }

  showPlan(stored.read());
  set({ folderMode: get().plan !== null });

  return {
    /** Brings the jobs up to date with the journal and the tasks. */
    followJournal(): void {
      const entries = new Map(pending.readAll().map((entry) => [requestIdOf(entry), entry]));
      // All jobs are judged by one time and one set of statuses, so the outcome doesn't depend on
      // their order.
      const [now, statuses] = [surroundings.now(), knownStatuses(get())];
      changeJobs((job) => jobAfterEntry(job, entries.get(job.clientRequestId), now, statuses));
    },

    failPrecheckRejectedFolderJob(clientRequestId: string, error: unknown): void {
      // During a run the refusal is only noted, since changeJobs would do nothing; the end of the
      // run applies it.
      refusals.set(clientRequestId, poseErrorText(error));
      if (!isRunning) keepFailures();
    },

    async readPoseFolder(files: readonly File[]): Promise<void> {
      if (get().busy) return;
      readNumber += 1;
      const own = readNumber;
      // The former photos go before the scan begins, so a failed read leaves none behind.
      set({ folderPhotos: [], isReadingFolder: true, hasFolderMismatch: false });
      say('正在读取文件夹图片…', 'working');
      try {
        if (files.length === 0) throw new UserRefusal('请重新选择含模特图的文件夹');
        const folderPhotos = await scan(files);
        if (own !== readNumber) return;
        const { plan } = get();
        const mismatch = plan ? poseFolderMismatch(plan, folderPhotos) : '';
        if (mismatch) throw new UserRefusal(mismatch);
        set({ folderPhotos, isReadingFolder: false, message: noMessage });
        form.takeOverUnfinished();
        // With 12 pictures in the folder and 10 accepted by the scan, 2 are reported as skipped.
        // Files that aren't pictures don't count.
        const skipped = files.filter(isFolderPicture).length - folderPhotos.length;
        if (skipped > 0) say(`已跳过 ${skipped} 张图片：仅支持不超过 20 MiB 的 JPEG、PNG 或 AVIF`);
      } catch (error) {
        if (own !== readNumber) return;
        // With a plan, any failed read counts as a mismatch, an empty pick included, and so allows
        // a new batch to be started.
        set({ isReadingFolder: false, hasFolderMismatch: get().plan !== null });
        context.sayFailure(error);
      }
    },

    /** The journal entries of the old plan stay, and are followed as before. */
    startNewPoseBatch(): void {
      const { plan, cards } = get();
      if (!plan || !canStartNewBatch(get()) || !context.isCurrent()) return;
      stored.clear();
      showPlan(null);
      // Jobs that were never sent go with their plan.
      const kept = cards.filter((card) => card.batchId !== plan?.batchId || card.status !== 'queued');
      set({ folderPhotos: [], hasFolderMismatch: false, message: noMessage, cards: kept });
    },

    async run(
      state: PoseState,
      submitter: PoseSubmitter,
      onAccepted: (mainTaskId: string) => void,
    ): Promise<void> {
      // A present plan keeps its photos, poses and settings questions closed: only its unsent jobs
      // are renewed, and the form is consulted just for a new plan.
      const plan = state.plan
        ? renewUnsentJobs(state.plan, pending, knownStatuses(state))
        : planPoseFolderBatch(
            accountScope,
            state.folderPhotos,
            chosenPoseSources(state),
            settingsOfRequest(modeDraft(state)),
            planPictures(state).kept,
          );

      // Saves the plan before anything is cleared, so a failed save leaves the old entries and
      // cards in place. Then whatever belongs to this batch under a request id that the plan no
      // longer has is removed; otherwise a renewed job would appear beside its predecessor.
      function store(): void {
        stored.save(plan);
        showPlan(plan);
        const requestIds = new Set(plan.jobs.map((job) => job.clientRequestId));
        const isReplaced = (batchId: string | undefined, id: string) =>
          batchId === plan.batchId && !requestIds.has(id);
        const entries = pending.readAll().filter((entry) => isReplaced(entry.batchId, requestIdOf(entry)));
        pending.clear(...entries.map(requestIdOf));
        const others = get().cards.filter((card) => !isReplaced(card.batchId, card.clientRequestId));
        set({ cards: upsertPoseTaskCards(others, cardsOfPlan(plan)) });
      }

      function onChange(next: PoseFolderBatch, changedIndex: number): void {
        const { cards } = get();
        const changed = changedCards(cards, next, changedIndex);
        showPlan(next);
        set({ cards: upsertPoseTaskCards(cards, changed) });
        if (changed[0]?.mainTaskId) onAccepted(changed[0].mainTaskId);
      }

      // Set before the runner starts, so that followJournal can't replace jobs which the runner is
      // changing.
      isRunning = true;
      const photos = state.folderPhotos;
      const { jobs } = await runPoseFolderBatch({
        ...submitter,
        plan,
        photos,
        isBeingMade(draft) {
          // Entries of this batch are left out, or its own jobs would count as duplicates of each
          // other.
          const others = get().journal.filter(({ batchId }) => batchId !== plan.batchId);
          return hasPendingDuplicatePose(others, draft, knownStatuses(get()));
        },
        store,
        onChange,
      }).finally(() => {
        // Must come before keepFailures, which changes nothing while a run is marked as going on.
        isRunning = false;
        keepFailures();
      });
      if (!submitter.isCurrent()) return;
      // Unknown outcomes are reported first, because those jobs may have been accepted. The
      // message goes once the journal has no such entry left.
      if (jobs.some(({ status }) => status === 'submit_unknown')) {
        say('部分任务正在恢复连接');
        context.keepWhile(context.isReconnecting);
      } else if (jobs.some(({ status }) => status !== 'accepted')) {
        const reason = jobs.some((job) => job.reason === 'points') ? 'points' : undefined;
        set({ message: { text: '部分任务未提交', tone: 'warning', reason } });
      } else say('文件夹任务已提交。', 'success');
    },
  };
}
