/*
 * Starts one generation workflow on the API client of a signed-in account and returns the
 * functions through which a flow drives it. Those that need the workflow's state read it anew at
 * each call, so a flow may keep them for the whole history.
 */
import { GenerationV2Workflow } from '../../../pages/tasks/generation-v2/GenerationV2Workflow';
import type { ImageWorkflow } from '../../../pages/tasks/generation-v2/imageWorkflows';
import { isUnsent } from '../../../pages/tasks/generation-v2/PendingImageRequest';
import type { GenerationRunner } from '../../../pages/tasks/generation-v2/useGenerationV2Workflow';
import type { WorkflowPage } from '../../../pages/tasks/generation-v2/WorkflowState';
import type { SignIn } from '../Flow';

/** `useGenerationV2Workflow` without React. */
export function startRunner(
  { api: apiClient }: SignIn,
  pendingWorkflow: ImageWorkflow,
  options: Partial<WorkflowPage> = {},
) {
  // Made once and returned by every `page()` call, so a revision counted up in `draftRevisionRef`
  // is still there at the next call.
  const page = { draftRevisionRef: { current: 0 }, ...options };
  const workflow = new GenerationV2Workflow({
    apiClient,
    businessMode: 'domestic',
    pendingWorkflow,
    page: () => page,
  });
  workflow.start();
  const unsent = () => workflow.getState().pending.filter(isUnsent);
  return {
    /** What the page would have in its next render. */
    runner: (): GenerationRunner => ({ ...workflow, ...workflow.getState() }),
    unsent,
    continueUnsent: () => workflow.recoverPending(unsent().map(({ id }) => id)),
    edit: workflow.invalidateQuote,
    cancel: () => void workflow.cancelPending(),
    close: () => workflow.stop(),
  };
}
