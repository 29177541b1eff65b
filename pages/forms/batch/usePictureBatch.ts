import { useEffect, useMemo, useRef, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { useSelector } from '../../base/useSelector';
import type { ImageWorkflow } from '../../tasks/generation-v2/imageWorkflows';
import type { PrepareResult } from '../../tasks/generation-v2/settleImageRequest';
import { useGenerationV2Workflow } from '../../tasks/generation-v2/useGenerationV2Workflow';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage } from '../../tasks/records/generationTaskStore';
import { isAt } from '../../tasks/records/requestStage';
import { runtimeStatusLabel } from '../../tasks/records/TaskRuntime';
import { useTasks } from '../../tasks/records/useTasks';
import { replayTask } from '../../tasks/replay/replayTask';
import { type Message, noMessage } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';
import { type AskedPicture, type BatchForm, type BatchRoutes, PictureBatch } from './PictureBatch';

interface PictureBatchOptions<Source> extends BatchForm<Source> {
  workflow: ImageWorkflow;
  outputDir: string;
  businessMode: BusinessMode;
  apiClient: ApiClient;
  session: AccountSession;
  /** Shown when every picture of the form is already in progress. */
  underWay: string;
  /** False for a form that never uses Vessa 3.5, where another one keeps the requests of `workflow`. */
  hasRunner?: boolean;
  /** How the service's pictures become those that are saved, if they aren't saved as they are. */
  prepareResult?: PrepareResult;
}

/** A request gets its body once its files are uploaded. */
const isUploading = (task: GenerationTask): boolean => !task.regenerateRequest && isAt(task, 'preparing');

/** Prepared requests wait for the user, unless they are about to be sent. */
const asSending = <Source>(picture: AskedPicture<Source>): AskedPicture<Source> =>
  picture.state?.step === 'waiting'
    ? { ...picture, state: { ...picture.state, step: 'running', tone: 'working', word: '正在提交' } }
    : picture;

/** A message that asks nothing of the user leaves room for the other. */
export function withNote(message: Message, note: Message): Message {
  const isRemark = message.tone === 'neutral' || message.tone === 'success';
  if (!isRemark || !note.text) return message;
  if (note.tone !== 'neutral' || !message.text) return note;
  return { ...note, text: `${message.text}；${note.text}` };
}

export type PictureBatchView = ReturnType<typeof usePictureBatch>;

/** A page's `PictureBatch` with the texts of its form. */
export function usePictureBatch<Source>(options: PictureBatchOptions<Source>) {
  const { workflow, businessMode, apiClient, session, isV2, underWay } = options;
  const { isEmpty = options.sources.length === 0 } = options;
  /** True while the message answers a user action. Automatic results are reported by their cards. */
  const [isAnswer, setIsAnswer] = useState(false);
  /** The last v2 message from before the form changed, which is hidden. */
  const [outdated, setOutdated] = useState(noMessage);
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
    enabled: options.hasRunner,
    draftRevisionRef,
    onPreview: showResult,
    prepareResult: options.prepareResult,
  });

  const batch = useMemo(
    () => new PictureBatch<Source>(apiClient, workflow.page, businessMode, underWay),
    [apiClient, workflow.page, businessMode, underWay],
  );
  useEffect(() => batch.start(), [batch]);
  const { pressed, message } = useSelector(batch);
  const tasks = useTasks((all) => (isEmpty ? [] : all.filter(isOfPage(workflow.page, businessMode))));
  const { sources, keys, unit } = options;
  const { pending } = runner;
  const now = useMemo(
    () => batch.read({ sources, keys, isEmpty, unit }, pending, tasks),
    [batch, sources, keys, isEmpty, unit, pending, tasks],
  );
  const next = pressed ?? now.next;

  const told = runner.message === outdated ? noMessage : runner.message;
  // What the button waits for. Why pictures can't be saved is on the cards: here it would read like a call to press again.
  const isWaiting = next.isUnderWay && next.note !== '';
  const isNews = told.text !== '' && !isWaiting && (isAnswer || told.tone !== 'success');
  const note: Message = isNews ? told : { text: pressed ? '' : next.note, tone: 'neutral' };
  const legacyStep =
    pressed && !isV2 && runtimeStatusLabel(tasks.some(isUploading) ? 'uploading' : 'submitting');
  const busyLabel = runner.busy ? '正在处理原任务' : legacyStep;
  /** For an action whose outcome no card reports. */
  const answered = (press: () => Promise<void>) => () => {
    setIsAnswer(true);
    setOutdated(noMessage);
    void press();
  };
  const isBusy = pressed !== null || runner.busy;
  const pictures = useMemo(() => (isBusy ? now.pictures.map(asSending) : now.pictures), [isBusy, now]);
  return {
    pictures,
    isV2,
    next,
    /** How many pictures will be paid for. */
    count: next.asked.length || keys.length,
    capability: runner.capability,
    pending,
    isBusy,
    submitLabel: busyLabel || (next.isContinued ? '继续生成' : '开始生成'),
    obstacle: next.isUnderWay ? next.note || underWay : '',
    /** The page's own message, the latest v2 message, or the note on what the next click skips. */
    message: withNote(message, note),
    tell: batch.tell,

    /** Call on every form change: a quote for the earlier form must not be sent. */
    formChanged() {
      runner.invalidateQuote();
      setOutdated(runner.message);
      batch.formChanged();
    },
    press(routes: BatchRoutes<Source>) {
      setOutdated(runner.message);
      setIsAnswer(false);
      void batch.press(options, next, routes, runner);
    },
    /** The form is empty, and the next press continues these requests from before a restart. */
    left: next.left,
    cancelUnsent: answered(runner.cancelPending),
    resave: shown ? answered(() => runner.saveSelected(options.outputDir)) : undefined,
    restore: useHandler((task: GenerationTask, images: string[]) => {
      runner.selectTask(task, images);
      showResult(task, images);
    }),
    regenerate: useHandler((task: GenerationTask) => replayTask(task, apiClient, session)),
  };
}
