import { type MouseEvent, type RefObject, useRef, useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { announced } from '../../base/announce';
import { isStray, notePress } from '../../base/pressSeries';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { type Message, noMessage } from '../../ui/Tone';
import type { GenerationTask } from '../records/GenerationTask';
import { taskKindLabel } from '../records/recordLabels';
import type { CardAction } from './cardActions';
import type { CardView } from './cardView';
import { saveCard } from './saveCardResults';

/** Callbacks that the page supplies to a card. */
export interface CardCalls {
  /** Loads the task and its pictures back into the page. */
  onRestore?: (task: GenerationTask, images: string[]) => void;
  /** For pages that save in a way of their own. */
  onResave?: (task: GenerationTask, folder: string) => unknown;
  /** Regenerates the picture; resolves when the new task has ended. */
  onRegenerate?: (task: GenerationTask) => Promise<unknown>;
  onRemove?: (task: GenerationTask) => void;
}

/** A double click runs once: another save would write the files once more. */
function useSingleRun(work: () => Promise<Message | undefined>, tell: (message: Message) => void) {
  const isRunning = useRef(false);
  const [shown, setShown] = useState(false);
  const run = async () => {
    if (isRunning.current) return;
    isRunning.current = true;
    setShown(true);
    tell(noMessage);
    const working = work();
    tell(await working.then((message) => message ?? noMessage, failureMessage));
    setShown(false);
    await withMinimumDuration(working).catch(() => {});
    isRunning.current = false;
  };
  return [shown, run] as const;
}

/** A card's actions and their busy states. */
export function useTaskCard(
  task: GenerationTask,
  images: string[],
  view: CardView,
  calls: RefObject<CardCalls>,
) {
  const [note, setNote] = useState(noMessage);
  const tell = (message: Message) =>
    setNote(message.text ? announced(taskKindLabel(task), message) : message);
  const [detailsOpen, setDetailsOpen] = useState(false);
  const [previewed, setPreviewed] = useState<number | null>(null);
  const [isSaving, save] = useSingleRun(() => {
    const { onResave } = calls.current;
    return saveCard({ task, images, target: view.saveTarget, isPartial: view.isPartial, onResave });
  }, tell);
  const [isRegenerating, regenerate] = useSingleRun(
    async () => void (await calls.current.onRegenerate?.(task)),
    tell,
  );
  const [, openFolder] = useSingleRun(async () => void (await orvanta.openPath(task.outputDir ?? '')), tell);

  const open = (event: MouseEvent, index = 0) => {
    // A card that has just moved under the pointer changes nothing in the form.
    if (!isStray(event)) calls.current.onRestore?.(task, images);
    if (images.length > 0) setPreviewed(Math.min(index, images.length - 1));
  };
  const toggleDetails = () => setDetailsOpen((shown) => !shown);
  /** For a card without a picture: there is nothing else to look at. */
  const openDetails = (event: MouseEvent) => {
    if (!detailsOpen) open(event);
    toggleDetails();
  };
  const press: Record<CardAction['kind'], (event: MouseEvent) => void> = {
    open: (event) => (images.length > 0 ? open(event) : openDetails(event)),
    details: toggleDetails,
    save,
    regenerate,
    folder: openFolder,
  };
  const underWay: { readonly [kind in CardAction['kind']]?: string | false } = {
    save: isSaving && '保存中…',
    regenerate: isRegenerating && '提交中…',
  };
  // The new request, whose reply was lost, has ended.
  const isFound =
    note.reason === 'unconfirmed' &&
    !view.actions.some(({ kind, refusal }) => kind === 'regenerate' && refusal);
  const detailsButton = images.length > 0 ? 'details' : 'open';
  return {
    note: isFound ? noMessage : note,
    detailsOpen,
    openDetails,
    previewed,
    setPreviewed,
    isSaving,
    open,
    save,
    openFolder: task.outputDir ? openFolder : undefined,
    /** As they are shown now. */
    buttons: view.actions.map(({ kind, label, isKey, tooltip, refusal }) => ({
      kind,
      label: underWay[kind] || (kind === detailsButton && detailsOpen ? '收起详情' : label),
      isKey,
      tooltip,
      disabled: refusal ? '原任务缺少独立单张请求，或新任务仍在处理中' : Boolean(underWay[kind]),
      onClick: press[kind],
      onClickCapture: kind === 'regenerate' ? notePress : undefined,
    })),
  };
}

export type TaskCardControls = ReturnType<typeof useTaskCard>;
