import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { ApiClient } from '../../api/ApiClient';
import { surroundings } from '../../base/surroundings';
import { withTimeout } from '../../base/withTimeout';
import { CanvasReplica, WRITE_TIMEOUT_MS } from '../document/CanvasReplica';
import { canvasErrorMessage, isDefiniteRefusal } from '../document/canvasProtocol';
import { createCanvasEdits } from '../document/createCanvasEdits';
import { createDurationWriter } from '../document/createDurationWriter';
import { createLayoutSaver } from '../document/createLayoutSaver';
import { createNodeGeneration } from '../runs/createNodeGeneration';
import { NodeRuns } from '../runs/NodeRuns';

const MODELS_RETRY_MS = 15_000;

export interface CanvasDocumentOptions {
  /** Saved in a node's settings when it is generated. */
  businessMode?: BusinessMode;
  /** A run has ended, so the balance may have changed. */
  onQuotaChanged?: () => void;
}

/**
 * The store behind the editor of one canvas, for the account that is signed in when it is made. The options are read
 * when they are needed, and may change.
 */
export function createCanvasDocument(
  apiClient: ApiClient,
  canvasId: string,
  options: CanvasDocumentOptions = {},
) {
  const replica = new CanvasReplica(apiClient, canvasId);
  const { setState } = replica;
  const layout = createLayoutSaver(replica);
  const edits = createCanvasEdits(replica, layout);
  const runs = new NodeRuns(replica, layout, () => options.onQuotaChanged?.());

  /** Without models no node can be generated, so a failed load is repeated. */
  async function loadModels(): Promise<void> {
    if (!replica.isOpen()) return;
    try {
      setState({ models: await apiClient.getCanvasModelRoutes(), modelsError: '' });
    } catch (error) {
      setState({ modelsError: canvasErrorMessage(error, '模型清单加载失败') });
      surroundings.after(MODELS_RETRY_MS, () => void loadModels());
    }
  }

  /** For writes that the store does not follow, such as groups. The step must not wait for another store operation. */
  const writeAndReload = <Result>(step: () => Promise<Result>): Promise<Result | null> =>
    replica.enqueue(async () => {
      try {
        return await withTimeout(WRITE_TIMEOUT_MS, step());
      } finally {
        await replica.load();
      }
    });

  return {
    apiClient,
    canvasId,
    getState: replica.getState,
    getInitialState: replica.store.getInitialState,
    subscribe: replica.store.subscribe,
    /** False once the account has changed. */
    isCurrent: replica.isCurrent,
    findNode: replica.findNode,

    async open(): Promise<void> {
      replica.isClosed = false;
      await Promise.all([loadModels(), runs.resume(replica.reload())]);
    },

    /** Stops the timers. Queued edits and the pending layout are still sent. */
    close(): void {
      replica.isClosed = true;
      runs.stop();
      void layout.flushLayout();
    },

    reload: replica.reload,
    writeAndReload,
    refreshBalance: () => options.onQuotaChanged?.(),
    clearNotice: () => setState({ notice: '' }),
    clearConflict: () => setState({ conflict: null }),

    async rename(title: string): Promise<'saved' | 'refused' | 'unanswered'> {
      let failure: 'refused' | 'unanswered' = 'unanswered';
      const renamed = await replica.change('标题未能保存', async () => {
        try {
          const workspace = await withTimeout(WRITE_TIMEOUT_MS, apiClient.renameCanvas(canvasId, title));
          setState(({ viewport }) => ({ workspace: { ...workspace, viewport } }));
        } catch (error) {
          if (isDefiniteRefusal(error)) failure = 'refused';
          throw error;
        }
        return 'saved' as const;
      });
      return renamed ?? failure;
    },

    /** False when the layout could not be saved first; throws when the service refuses. */
    async setCover(nodeId: string): Promise<boolean> {
      if (!(await layout.flushLayout())) return false;
      await writeAndReload(() => apiClient.setCanvasCover(canvasId, nodeId));
      return true;
    },

    select: layout.select,
    applyLayout: layout.applyLayout,
    flushLayout: layout.flushLayout,
    ...edits,
    persistVideoMetadata: createDurationWriter(replica, layout),

    ...createNodeGeneration({ replica, layout, edits, runs, options }),
    recoverGeneration: runs.recover,
    recoveryNeeded: runs.recoveryNeeded,
    cancelRun: runs.cancel,
  };
}

export type CanvasDocumentStore = ReturnType<typeof createCanvasDocument>;
