import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isAfterPress } from '../../base/pressSeries';
import { surroundings } from '../../base/surroundings';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { canvasErrorMessage, placeholderEdgeId } from '../document/canvasProtocol';
import { isTerminalRun } from '../runs/runStatus';
import type { CanvasDocumentStore } from '../store/createCanvasDocument';
import { type DerivativeParams, findRunningShotSplit, planDerivedNodes } from './derivativeSpec';

const NOTICE_MS = 2_600;

interface DerivationOptions {
  document: CanvasDocumentStore;
  /** Whether the content of a card is about to be replaced. */
  isAtWork(node: CanvasNode): boolean;
  recordHistory(): void;
  notify(text: string, milliseconds?: number): void;
  /** Moves the view to a new card that is out of sight. */
  reveal(derived: CanvasNode, source: CanvasNode): void;
}

/** Makes linked nodes from a video and runs the first. Every outcome is reported in the editor's notice. */
export function createDerivation({ document, isAtWork, recordHistory, notify, reveal }: DerivationOptions) {
  const inFlight = new Set<string>();
  /** By what was asked for: when the last run was accepted. */
  const acceptedAt = new Map<string, number>();
  const askedKey = (...request: [sourceId: string, action: string, params: DerivativeParams]) =>
    JSON.stringify(request);

  /** Answers the first node's id. When a node or an edge is refused, the others are removed again. */
  async function createNodes(source: CanvasNode, action: string, params: DerivativeParams): Promise<string> {
    recordHistory();
    const planned = planDerivedNodes(source, action, params, document.getState().nodes);
    const placeholders = planned.map(({ type, position, fields }) =>
      document.addNodeOptimistic(type, position, fields, source.id),
    );
    const [first] = placeholders;
    // Not later, when the user may be writing elsewhere.
    if (first) reveal(first, source);
    const storedIds: string[] = [];
    try {
      for (const { id } of placeholders) {
        const node = await document.persistOptimisticNode(id);
        if (!node || !document.isCurrent()) throw new UserRefusal('派生节点创建失败');
        storedIds.push(node.id);
        const isLinked = await document.addEdge(source.id, node.id, 'derived', placeholderEdgeId(id));
        if (!isLinked || !document.isCurrent()) throw new UserRefusal('派生连线创建失败');
      }
    } catch (error) {
      for (const { id } of placeholders) document.removeNodeLocal(id);
      // New nodes show as running until a load says otherwise.
      for (const id of storedIds)
        if (document.isCurrent() && !(await document.removeNode(id))) await document.reload();
      throw error;
    }
    return storedIds[0] ?? '';
  }

  async function derive(source: CanvasNode, action: string, params: DerivativeParams): Promise<void> {
    try {
      const id = await createNodes(source, action, params);
      const reply = await document.runNode(id);
      // A run whose reply was lost may have been accepted too.
      if (reply || document.getState().recoveryNodeIds.includes(id))
        acceptedAt.set(askedKey(source.id, action, params), surroundings.now());
      // New nodes show as running until a load says otherwise.
      if (!reply) await document.reload();
      if (!reply || !isTerminalRun(reply.run)) return;
      document.refreshBalance();
      if (reply.run.status !== 'succeeded') throw new Error(reply.run.error_message || '派生任务失败');
    } catch (error) {
      if (document.isCurrent()) notify(canvasErrorMessage(error, '派生操作失败'));
    }
  }

  return async function deriveVideoNodes(nodeId: string, action: string, params: DerivativeParams = {}) {
    const key = `${nodeId}:${action}`;
    const source = document.findNode(nodeId);
    if (!source || inFlight.has(key) || !document.isCurrent()) return;
    const { nodes, models } = document.getState();
    const split =
      action === 'video_shot_clips' && findRunningShotSplit(nodes, source, document.recoveryNeeded);
    if (split) {
      document.select(split.id);
      return notify('这个视频正在按镜头拆分，可以继续操作其他视频');
    }
    const offer = models?.derivatives?.actions?.[action];
    if (offer?.available !== true) return notify(offer?.reason || '当前处理能力尚未开通');
    if (isAtWork(source)) return notify('处理中，请稍候');
    if (isAfterPress(acceptedAt.get(askedKey(nodeId, action, params))))
      return notify('刚刚已提交；要再处理一次，请停 3 秒再点');
    inFlight.add(key);
    // The tools of the video may cover the new card.
    notify('结果会放进视频右侧的新卡片', NOTICE_MS);
    await withMinimumDuration(derive(source, action, params));
    inFlight.delete(key);
  };
}
