import type { GenerationTask } from '../records/GenerationTask';
import { stageOf } from '../records/requestStage';
import { isSent } from './PendingImageRequest';

/**
 * Identifies one filled-in form. The page lists everything that affects the request, always in the same order. An
 * unchanged form finds its earlier request by this key instead of making a second one.
 */
export const makeGenerationDraftKey = (values: readonly unknown[]): string => JSON.stringify(values);

type FileIdentity = [name: string, size: number | null, lastModified: number | null, type: string] | null;

export function fileIdentity(
  file: { name: string; size?: number; lastModified?: number; type?: string } | null | undefined,
): FileIdentity {
  return file ? [file.name, file.size ?? null, file.lastModified ?? null, file.type ?? ''] : null;
}

export const pendingTasksForDraft = <Task extends GenerationTask>(
  tasks: readonly Task[],
  draftKey: string,
): Task[] => tasks.filter((task) => task.details?.generationDraftKey === draftKey);

/** Whether a request of this form may still be running. */
export const draftHasSentRequest = (tasks: readonly GenerationTask[], draftKey: string): boolean =>
  pendingTasksForDraft(tasks, draftKey).some((task) => isSent(task) && stageOf(task) !== 'missing');
