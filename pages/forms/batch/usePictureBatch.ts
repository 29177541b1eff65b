import { useEffect, useMemo, useRef, useState } from 'react';
import { sanitizeTaskMessage } from '../../../contracts/errors/customerMessage';
import { isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { pendingTasksForDraft } from '../../tasks/generation-v2/generationDraftKey';
import type { ImageWorkflow } from '../../tasks/generation-v2/imageWorkflows';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { useGenerationV2Workflow } from '../../tasks/generation-v2/useGenerationV2Workflow';
import { followLegacyPageTask } from '../../tasks/legacy/legacyPageRequest';
import { needsLegacyRecovery } from '../../tasks/legacy/needsLegacyRecovery';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage, pageTasks } from '../../tasks/records/generationTaskStore';
import { runtimeStatusLabel } from '../../tasks/records/TaskRuntime';
import { useTasks } from '../../tasks/records/useTasks';
import { replayTask } from '../../tasks/replay/replayTask';
import { type Message, noMessage } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';
import { type NextPress, nextPress } from './nextPress';
import { PictureOutcomes } from './PictureOutcomes';

interface PictureBatchOptions<Source> {
  workflow: ImageWorkflow;
  businessMode: BusinessMode;
  apiClient: ApiClient;
  session: AccountSession;
  /** Each source gives one picture. */
  sources: readonly Source[];
  /** Changes whenever the user chooses sources again. */
  chosenAt: string;
  /** The key of a source's request, see `PictureOutcomes`. */
  keyOf(source: Source): string;
  /** The key of the current form, when the v2 model is chosen. */
  draftKey: string | undefined;
  /** Shown when every picture of the form is already in progress. */
  underWay: string;
}

/** How a form sends its requests: on the legacy route or the v2 route. */
interface BatchRoutes<Source> {
  legacy(sources: Source[]): Promise<LegacyPageOutcome[]>;
  /** Uploads what the requests need, and makes them; they are priced and sent together. */
  v2(sources: Source[]): Promise<PendingImageRequest[]>;
}

/** A request gets its body once its files are uploaded. */
const isUploading = ({ generationSubmissionState, regenerateRequest, status }: GenerationTask): boolean =>
  generationSubmissionState === 'unconfirmed' && !regenerateRequest && !isTaskFailed(status);

export type PictureBatch = ReturnType<typeof usePictureBatch>;

/** State for a page that generates many pictures per click, with legacy or v2 models. */
export function usePictureBatch<Source>(options: PictureBatchOptions<Source>) {
  const { workflow, businessMode, apiClient, session, draftKey, underWay } = options;
  const { sources, chosenAt, keyOf } = options;
  const [message, setMessage] = useState<Message>(noMessage);
  /** True while the message answers a user action. Automatic results are reported by their cards. */
  const [isAnswer, setIsAnswer] = useState(false);
  /** The last v2 message from before the form changed, which is hidden. */
  const [outdated, setOutdated] = useState('');
  /** The submission in progress; the form keeps its texts from the click meanwhile. */
  const [pressed, setPressed] = useState<NextPress<Source> | null>(null);
  /** A ref, so the second click of a double click sees it. */
  const sending = useRef(false);
  /** The last v2 task shown: its pictures can be saved again. */
  const [shown, setShown] = useState<GenerationTask | null>(null);
  const showResult = (task: GenerationTask, images: readonly string[]) =>
    setShown(task.generationRoute === 'v2' && images.length > 0 ? task : null);

  const draftRevisionRef = useRef(0);
  const runner = useGenerationV2Workflow({
    apiClient,
    session,
    businessMode,
    pendingWorkflow: workflow,
    draftRevisionRef,
    onPreview: showResult,
  });

  useEffect(() => {
    // Requests left by a restart are recovered sooner while their page is open.
    const open = pageTasks(workflow.page, businessMode).filter((task) => needsLegacyRecovery(task, Infinity));
    for (const task of open) if (task.taskId) void followLegacyPageTask({ api: apiClient }, task);
  }, [workflow.page, businessMode, apiClient]);

  const tasks = useTasks((all) =>
    sources.length > 0 ? all.filter(isOfPage(workflow.page, businessMode)) : [],
  );
  const outcomes = useMemo(
    () => new PictureOutcomes(workflow.page, businessMode),
    [workflow.page, businessMode],
  );
  useEffect(() => outcomes.retain(), [outcomes]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each choice, before its first render
  useMemo(() => outcomes.sourcesChosen(), [outcomes, chosenAt]);
  const pictures = outcomes.of(sources, keyOf, tasks, runner.pending);
  const now = nextPress(pictures, draftKey ? pendingTasksForDraft(runner.pending, draftKey) : []);
  const next = pressed ?? now;

  const send = async ({ legacy, v2 }: BatchRoutes<Source>) => {
    if (draftKey) {
      // The upload message is outdated by then.
      const prepare = () => v2(next.sources).finally(() => setMessage(noMessage));
      return void (await runner.beginQuote(prepare, { draftKey }));
    }
    const answers = await legacy(next.sources);
    const refused = answers.filter(({ step }) => step === 'failed');
    const [first] = refused;
    // One refused picture among others is reported by its own card.
    if (first && refused.length === answers.length) setMessage({ text: first.message, tone: 'error' });
  };

  const told = runner.message === outdated ? '' : sanitizeTaskMessage(runner.message);
  const isNews = told !== '' && (isAnswer || runner.tone !== 'success');
  const note: Message = isNews
    ? { text: told, tone: runner.tone }
    : { text: pressed ? '' : next.note, tone: 'neutral' };
  const legacyStep =
    pressed && !draftKey && runtimeStatusLabel(tasks.some(isUploading) ? 'uploading' : 'submitting');
  const busyLabel = runner.busy ? '正在处理原任务' : legacyStep;
  /** For an action whose outcome no card reports. */
  const answered = (press: () => Promise<void>) => () => {
    setIsAnswer(true);
    setOutdated('');
    void press();
  };
  return {
    pictures,
    next,
    isV2: draftKey !== undefined,
    capability: runner.capability,
    pending: runner.pending,
    isBusy: pressed !== null || runner.busy,
    submitLabel: busyLabel || (next.isContinued ? '继续生成' : '开始生成'),
    obstacle: next.isUnderWay ? underWay : '',
    /** The page's own message, the latest v2 message, or the note on what the next click skips. */
    message: message.text ? message : note,
    tell: setMessage,

    /** Call on every form change: a quote for the earlier form must not be sent. */
    formChanged() {
      runner.invalidateQuote();
      setOutdated(runner.message);
      setMessage(noMessage);
    },
    isCurrentForm() {
      const revision = draftRevisionRef.current;
      return () => draftRevisionRef.current === revision;
    },
    async press(roads: BatchRoutes<Source>) {
      if (sending.current || runner.busy) return;
      if (next.isUnderWay) return setMessage({ text: underWay, tone: 'warning' });
      sending.current = true;
      outcomes.pressed();
      setPressed(next);
      setOutdated('');
      setIsAnswer(false);
      setMessage(noMessage);
      try {
        await withMinimumDuration(send(roads));
      } finally {
        sending.current = false;
        setPressed(null);
      }
    },
    cancelUnsent: answered(runner.cancelPending),
    resave: shown ? answered(runner.saveSelected) : undefined,
    restore: useHandler((task: GenerationTask, images: string[]) => {
      runner.selectTask(task, images);
      showResult(task, images);
    }),
    regenerate: useHandler((task: GenerationTask) => replayTask(task, apiClient, session)),
  };
}
