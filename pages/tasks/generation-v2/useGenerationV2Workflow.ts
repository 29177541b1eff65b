import { useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { createStore } from 'zustand/vanilla';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { accountScopeOf, currentAccountScope } from '../../base/accountScope';
import { forgetListener, notifySoon } from '../../base/notifySoon';
import { type ReadableStore, useSelector } from '../../base/useSelector';
import { GenerationV2Workflow } from './GenerationV2Workflow';
import type { ImageWorkflow } from './imageWorkflows';
import { noCapability } from './RunnerCapability';
import { emptyState, type WorkflowPage, type WorkflowState } from './WorkflowState';

/** The state of a page's v2 requests, and the actions on them. */
export type GenerationRunner = WorkflowState &
  Pick<
    GenerationV2Workflow,
    | 'beginQuote'
    | 'confirmQuote'
    | 'recoverPending'
    | 'cancelPending'
    | 'cancelReplaced'
    | 'invalidateQuote'
    | 'selectTask'
    | 'saveSelected'
    | 'refreshCapability'
  >;

const notRunning = (message: string): GenerationRunner => ({
  ...emptyState,
  capability: noCapability(message),
  beginQuote: async () => undefined,
  confirmQuote: async () => {},
  recoverPending: async () => undefined,
  cancelPending: async () => {},
  cancelReplaced: async () => {},
  invalidateQuote: () => {},
  selectTask: () => {},
  saveSelected: async () => {},
  refreshCapability: async () => false,
});
const switchedOff = notRunning('当前工作流未启用新模型');
const signedOut = notRunning('请先登录');

const idleStore: ReadableStore<WorkflowState> = createStore(() => emptyState);

const LARGE_BATCH = 20;

/** The state of the workflow. The progress of a large batch reaches the page on a timer, and all else at once. */
function pacedStore({ getState, subscribe }: GenerationV2Workflow): ReadableStore<WorkflowState> {
  return {
    getState,
    subscribe(listener) {
      const unsubscribe = subscribe((state, before) => {
        const { pending, busy, review, capability } = state;
        const isProgress =
          busy === before.busy && review === before.review && capability === before.capability;
        if (isProgress && pending.length > LARGE_BATCH) notifySoon(listener);
        else listener();
      });
      return () => {
        forgetListener(listener);
        unsubscribe();
      };
    },
  };
}

/** Runs a `GenerationV2Workflow` while the page is mounted; a new one for another account or workflow. */
export function useGenerationV2Workflow(
  options: WorkflowPage & {
    apiClient: ApiClient;
    session: AccountSession | null;
    businessMode: BusinessMode;
    pendingWorkflow: ImageWorkflow;
    enabled?: boolean;
  },
): GenerationRunner {
  const { apiClient, session, businessMode, enabled = true } = options;
  const { page, workspace } = options.pendingWorkflow;
  const latest = useRef<WorkflowPage>(options);
  useLayoutEffect(() => {
    latest.current = options;
  });

  const scope = currentAccountScope();
  const isSignedIn = scope.accountScope !== '' && accountScopeOf(session) === scope.accountScope;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the workflow takes the current scope by itself
  const workflow = useMemo(() => {
    if (!enabled || !isSignedIn) return null;
    const pendingWorkflow = { page, workspace };
    return new GenerationV2Workflow({ apiClient, businessMode, pendingWorkflow, page: () => latest.current });
  }, [enabled, isSignedIn, scope, apiClient, businessMode, page, workspace]);
  useEffect(() => {
    workflow?.start();
    return () => workflow?.stop();
  }, [workflow]);

  const state = useSelector(useMemo(() => (workflow ? pacedStore(workflow) : idleStore), [workflow]));
  return useMemo(() => {
    if (!workflow) return enabled ? signedOut : switchedOff;
    const { beginQuote, confirmQuote, recoverPending, cancelPending, invalidateQuote } = workflow;
    const { cancelReplaced, selectTask, saveSelected, refreshCapability } = workflow;
    return {
      ...state,
      beginQuote,
      confirmQuote,
      recoverPending,
      cancelPending,
      cancelReplaced,
      invalidateQuote,
      selectTask,
      saveSelected,
      refreshCapability,
    };
  }, [workflow, state, enabled]);
}
