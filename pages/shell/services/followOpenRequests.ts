import type { BusinessMode } from '../../../contracts/values/businessMode';
import { type PageKey, workspaceKey } from '../../../contracts/values/pages';
import type { ApiClient } from '../../api/ApiClient';
import { currentAccountScope } from '../../base/accountScope';
import { hasOpenPoseChanges } from '../../pose/change/hasOpenPoseChanges';
import { GenerationV2Workflow } from '../../tasks/generation-v2/GenerationV2Workflow';
import { readPendingImageRequests } from '../../tasks/generation-v2/imageJournal';
import {
  IMAGE_RECOVERY_WORKFLOWS,
  type ImageWorkflow,
  pendingImageStorageKey,
} from '../../tasks/generation-v2/imageWorkflows';
import type { PrepareResult } from '../../tasks/generation-v2/settleImageRequest';
import { type LegacyRunnerPage, loadLegacyPending } from '../../tasks/pose-receipts/legacyJournal';
import type { Shell } from '../Shell';

/** How a page turns the service's pictures into those that it saves. */
const PREPARATIONS: { readonly [page in PageKey]?: () => Promise<PrepareResult> } = {
  batch: async () => (await import('../../product/batch/buildDetailGpt25Lines')).prepareDetailCollage,
  buyer_show: async () => (await import('../../product/buyer-show/buyerShowTask')).buyerShowSliceSpec,
  buyer_show_batch: async () => (await import('../../product/buyer-show/buyerShowTask')).buyerShowSliceSpec,
  detail: async () => (await import('../../image/workspace/v2GenerationRequest')).prepareV2Result,
  poster: async () => (await import('../../image/workspace/v2GenerationRequest')).prepareV2Result,
  product_package: async () =>
    (await import('../../product/package/beginPackageGeneration')).preparePackageResult,
};

const RUNNER_PAGES: readonly LegacyRunnerPage[] = ['outfit_batch', 'pose_generation'];

/** An unreadable journal is left to its page, which reports it. */
function holdsAny(read: () => readonly unknown[]): boolean {
  try {
    return read().length > 0;
  } catch {
    return false;
  }
}

/** The journals of v2 requests; some pages keep one for several workspaces. */
function imageJournals(businessMode: BusinessMode): ImageWorkflow[] {
  const workflows = Object.entries(IMAGE_RECOVERY_WORKFLOWS).flatMap(([page, workspaces]) =>
    Object.keys(workspaces).map((workspace): ImageWorkflow => ({ page: page as PageKey, workspace })),
  );
  const byKey = new Map(
    workflows.map((workflow) => [
      pendingImageStorageKey(businessMode, currentAccountScope(), workflow),
      workflow,
    ]),
  );
  return [...byKey.values()].filter((workflow) =>
    holdsAny(() => readPendingImageRequests(businessMode, undefined, workflow)),
  );
}

function followImages(apiClient: ApiClient, businessMode: BusinessMode, workflow: ImageWorkflow) {
  const load = PREPARATIONS[workflow.page];
  const prepareResult: PrepareResult | undefined =
    load && (async (task, receipt) => (await load())(task, receipt));
  const page = { draftRevisionRef: { current: 0 }, prepareResult };
  const runner = new GenerationV2Workflow({
    apiClient,
    businessMode,
    pendingWorkflow: workflow,
    page: () => page,
  });
  runner.start();
  return () => runner.stop();
}

async function loadBatches(apiClient: ApiClient, businessMode: BusinessMode, page: LegacyRunnerPage) {
  const { BatchRunners } = await import('../../pose/BatchRunners');
  return () => {
    const runners = new BatchRunners(apiClient, businessMode, page);
    runners.start();
    return () => runners.stop();
  };
}

async function loadPoseChanges(apiClient: ApiClient) {
  const { createPoseWorkspace } = await import('../../pose/change/store/createPoseWorkspace');
  return () => createPoseWorkspace(apiClient, currentAccountScope().accountScope).mount();
}

/**
 * Follows and saves what earlier sessions have left open, until its page is opened and does so itself. Returns the
 * stop.
 */
export function followOpenRequests(
  apiClient: ApiClient,
  shell: Pick<Shell, 'getState' | 'subscribe'>,
): () => void {
  const ends = new Set<() => void>();
  let isOver = false;

  async function follow(
    businessMode: BusinessMode,
    page: PageKey,
    loading: Promise<() => () => void>,
  ): Promise<void> {
    const key = workspaceKey(businessMode, page);
    const isMounted = () => shell.getState().navigation.kept.some((workspace) => workspace.key === key);
    const start = await loading;
    // While the code loaded, the page may have been opened, or another account may have signed in.
    if (isOver || isMounted()) return;
    const stop = start();
    const unsubscribe = shell.subscribe(() => isMounted() && end());
    const end = () => {
      unsubscribe();
      ends.delete(end);
      stop();
    };
    ends.add(end);
  }

  for (const businessMode of ['domestic', 'crossBorder'] as const) {
    const journals = imageJournals(businessMode);
    const isOfRunner = ({ page }: ImageWorkflow) => RUNNER_PAGES.some((runnerPage) => runnerPage === page);
    for (const workflow of journals.filter((journal) => !isOfRunner(journal)))
      void follow(
        businessMode,
        workflow.page,
        Promise.resolve(() => followImages(apiClient, businessMode, workflow)),
      );
    for (const page of RUNNER_PAGES) {
      const isOpen =
        journals.some((workflow) => workflow.page === page) ||
        holdsAny(() => loadLegacyPending(businessMode, undefined, page));
      if (isOpen) void follow(businessMode, page, loadBatches(apiClient, businessMode, page));
    }
  }
  if (hasOpenPoseChanges(currentAccountScope().accountScope))
    void follow('domestic', 'pose_studio', loadPoseChanges(apiClient));
  return () => {
    isOver = true;
    for (const end of ends) end();
  };
}
