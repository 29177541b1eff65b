import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import { surroundings } from '../../../base/surroundings';
import { noMessage } from '../../../ui/Tone';
import { poseErrorText } from '../submit/poseErrors';
import {
  createPoseFolderBatchStore,
  isPlanExhausted,
  jobAfterEntry,
  type PoseFolderBatch,
  type PoseFolderJob,
  planPoseFolderBatch,
  poseFolderMismatch,
  requeueQuoteChangedJobs,
} from '../submit/poseFolderBatch';
import { requestIdOf } from '../submit/posePendingJournal';
import type { PoseSubmitter } from '../submit/poseSubmitters';
import { runPoseFolderBatch } from '../submit/runPoseFolderBatch';
import { scanPoseFolder } from '../submit/scanPoseFolder';
import type { PoseContext } from './createPoseContext';
import type { PoseState } from './PoseState';
import { chosenPoseSources, modeDraft } from './poseDraft';
import { cardsOfPlan, upsertPoseTaskCards } from './poseTaskCards';

export type PoseFolder = ReturnType<typeof createPoseFolder>;

export const canStartNewBatch = (state: PoseState): boolean =>
  state.plan !== null && !state.busy && (state.isPlanExhausted || state.hasFolderMismatch);

/** The picked folder and the stored plan of its batch. */
export function createPoseFolder(context: PoseContext, scan = scanPoseFolder) {
  const { api, accountScope, pending, get, set, say, changeDraft } = context;
  const stored = createPoseFolderBatchStore(accountScope, surroundings.storage);
  let readNumber = 0;
  let isRunning = false;

  const showPlan = (plan: PoseFolderBatch | null) =>
    set({ plan, isPlanExhausted: plan !== null && isPlanExhausted(plan, surroundings.now()) });

  function savePlan(plan: PoseFolderBatch): void {
    stored.save(plan);
    showPlan(plan);
  }

  /** Outside a run, which owns the plan. A failed write is made up for by the next call. */
  function changeJobs(change: (job: PoseFolderJob) => PoseFolderJob): void {
    const { plan } = get();
    if (!plan || isRunning || !context.isCurrent()) return;
    const jobs = plan.jobs.map(change);
    try {
      if (jobs.some((job, index) => job !== plan.jobs[index])) savePlan({ ...plan, jobs });
      else if (isPlanExhausted(plan, surroundings.now()) !== get().isPlanExhausted) showPlan(plan);
    } catch (error) {
      context.sayFailure(error);
    }
  }

  showPlan(stored.read());
  set({ folderMode: get().plan !== null });

  return {
    /** Brings the jobs up to date with the journal, after a restart or a lookup. */
    followJournal(): void {
      const entries = new Map(pending.readAll().map((entry) => [requestIdOf(entry), entry]));
      changeJobs((job) => jobAfterEntry(job, entries.get(job.clientRequestId), surroundings.now()));
    },

    failPrecheckRejectedFolderJob(clientRequestId: string, error: unknown): void {
      const isRejected = (job: PoseFolderJob) => job.clientRequestId === clientRequestId && !job.mainTaskId;
      const failure = { status: 'failed', error: poseErrorText(error), unknownSince: undefined } as const;
      changeJobs((job) => (isRejected(job) ? { ...job, ...failure } : job));
    },

    async readPoseFolder(files: readonly File[]): Promise<void> {
      if (get().busy) return;
      readNumber += 1;
      const own = readNumber;
      changeDraft({ folderPhotos: [], isReadingFolder: true, hasFolderMismatch: false });
      say('正在读取文件夹图片…', 'working');
      try {
        if (files.length === 0) throw new UserRefusal('请重新选择含模特图的文件夹');
        const folderPhotos = await scan(files);
        if (own !== readNumber) return;
        const { plan } = get();
        const mismatch = plan ? poseFolderMismatch(plan, folderPhotos) : '';
        if (mismatch) throw new UserRefusal(mismatch);
        set({ folderPhotos, isReadingFolder: false, message: noMessage });
      } catch (error) {
        if (own !== readNumber) return;
        set({ isReadingFolder: false, hasFolderMismatch: get().plan !== null });
        context.sayFailure(error);
      }
    },

    /** The journal entries of the old plan stay, and are followed as before. */
    startNewPoseBatch(): void {
      const { plan, cards } = get();
      if (!canStartNewBatch(get()) || !context.isCurrent()) return;
      stored.clear();
      showPlan(null);
      // Jobs that were never sent go with their plan.
      const kept = cards.filter((card) => card.batchId !== plan?.batchId || card.status !== 'queued');
      changeDraft({ folderPhotos: [], hasFolderMismatch: false, message: noMessage, cards: kept });
    },

    async run(submitter: PoseSubmitter, onAccepted: (mainTaskId: string) => void): Promise<void> {
      const state = get();
      const plan = state.plan
        ? requeueQuoteChangedJobs(state.plan, pending)
        : planPoseFolderBatch(accountScope, state.folderPhotos, chosenPoseSources(state), modeDraft(state));
      const requestIds = new Set(plan.jobs.map((job) => job.clientRequestId));
      set({
        cards: state.cards.filter(
          (card) => card.batchId !== plan.batchId || requestIds.has(card.clientRequestId),
        ),
      });

      function save(next: PoseFolderBatch, changedIndex?: number): void {
        // A new plan counts only once it is stored; a job's card follows also when storage is full.
        if (changedIndex === undefined) savePlan(next);
        const changed = cardsOfPlan(next, changedIndex);
        set({ cards: upsertPoseTaskCards(get().cards, changed) });
        if (changedIndex === undefined) return;
        if (changed[0]?.mainTaskId) onAccepted(changed[0].mainTaskId);
        savePlan(next);
      }

      isRunning = true;
      const { jobs } = await runPoseFolderBatch({
        ...submitter,
        api,
        plan,
        photos: state.folderPhotos,
        save,
      }).finally(() => {
        isRunning = false;
      });
      if (!submitter.isCurrent()) return;
      if (jobs.some(({ status }) => status === 'submit_unknown')) say('部分任务正在恢复连接');
      else if (jobs.some(({ status }) => status !== 'accepted')) say('部分任务未提交');
      else say('文件夹任务已提交。', 'success');
    },
  };
}
