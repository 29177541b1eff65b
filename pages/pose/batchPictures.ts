import type { BatchHandoff } from '../tasks/generation-v2/WorkflowState';
import type { GenerationTask } from '../tasks/records/GenerationTask';
import { isPictureMissing, repeatingOf } from '../tasks/records/requestStage';
import { isBeingReplayed } from '../tasks/replay/canReplayTask';
import type { BatchRunners } from './BatchRunners';

/** One picture of the form. Its base photo or pose is drawn only at the press, so its place stands for it in the key. */
export interface BatchPicture {
  key: string;
  garmentId: string;
  /** Counts the garment's pictures, from 1. */
  number: number;
}

/** The pictures that a press asks for, each with the id of its request, and their turn in the page's send queue. */
export interface BatchOrder extends BatchHandoff {
  pictures: readonly (BatchPicture & { id: string })[];
  /** All that the page knows of earlier requests. */
  history(): GenerationTask[];
}

/** The pictures of each garment, whose request has the key at its place. */
export const numberedPictures = (
  garments: readonly { id: string; count: number }[],
  keys: readonly string[],
): BatchPicture[] =>
  garments.flatMap(({ id: garmentId, count }, place) =>
    Array.from({ length: count }, (_, index) => {
      const number = index + 1;
      return { garmentId, number, key: keys[place] ? `${keys[place]}#${number}` : '' };
    }),
  );

const ABOUT_TO_LEAVE: Partial<GenerationTask> = {
  status: '准备提交',
  taskId: undefined,
  generationSubmissionState: 'unconfirmed',
};

/**
 * All requests that a page knows of, from its runners and its `stored` records. Unsent ones are about to leave when
 * their ids are in `sending`, or else wait for the user.
 */
export function knownRequests(
  runners: Pick<BatchRunners, 'open' | 'unsent'>,
  sending: readonly string[],
  stored: readonly GenerationTask[],
): GenerationTask[] {
  const unsent = new Set(runners.unsent().map(({ id }) => id));
  const open = runners.open().map((task): GenerationTask => {
    if (!unsent.has(task.id)) return task;
    return { ...task, status: sending.includes(task.id) ? '准备提交' : '待确认报价' };
  });
  const ids = new Set(open.map(({ id }) => id));
  return [...open, ...stored.filter(({ id }) => !ids.has(id))].map((task) =>
    // Its card is making the picture again, and may still be drawing another pose for it.
    isBeingReplayed(task) && isPictureMissing(repeatingOf(task)) ? { ...task, ...ABOUT_TO_LEAVE } : task,
  );
}
