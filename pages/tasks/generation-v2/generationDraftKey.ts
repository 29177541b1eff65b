import type { GenerationTask } from '../records/GenerationTask';
import { isSent } from './PendingImageRequest';

/**
 * Names one filled-in form: the page lists everything that changes the request, always in the same order. Pressed
 * again without a change, the form finds its earlier request by this name instead of making a second one.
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

/** The service may be at work on this very form already. */
export const draftHasSentRequest = (tasks: readonly GenerationTask[], draftKey: string): boolean =>
  pendingTasksForDraft(tasks, draftKey).some(isSent);
