import type { CanvasEdge, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasOperation } from '../../../contracts/canvas/canvasRequests';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { type PlainRecord, record } from '../../../contracts/values/records';
import { type AccountScope, isCurrentAccountScope } from '../../base/accountScope';
import { createJournal, type Journal } from '../../base/createJournal';
import { nodeAssetId, nodeDownloadUrl } from '../document/canvasNodes';

/** A run request that may have been charged and has not been seen to end. */
export interface CanvasPendingRun {
  nodeId: string;
  /** The exact body; sending it again cannot start a second run. */
  request: CanvasOperation;
  /** What the node asked for at that time. */
  snapshot: { editor: PlainRecord; references: PlainRecord[] };
  runId?: string;
}

const ACCOUNT_SWITCHED = '账号已切换，本次未提交';

const SNAPSHOT_FIELDS = [
  'message',
  'logical_model_key',
  'media_type',
  'aspect_ratio',
  'resolution',
  'size',
  'duration_seconds',
  'generate_audio',
  'generate_count',
  'business_mode',
  'canvas_derivative_spec',
  'canvas_derivative_set',
];

/** Fields without a value are undefined, and so left out of the stored JSON. */
export function runSnapshot(
  node: CanvasNode,
  edges: readonly CanvasEdge[],
  findNode: (id: string) => CanvasNode | undefined,
): CanvasPendingRun['snapshot'] {
  return {
    editor: Object.fromEntries(SNAPSHOT_FIELDS.map((name) => [name, node.editor_state[name] ?? undefined])),
    references: edges
      .filter((edge) => edge.target_node_id === node.id)
      .map((edge) => {
        const source = findNode(edge.source_node_id);
        return {
          nodeId: edge.source_node_id,
          edgeType: edge.edge_type,
          version: source?.current_version,
          assetId: (source && nodeAssetId(source)) || undefined,
          url: (source && nodeDownloadUrl(source)) || undefined,
        };
      }),
  };
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== '';

function isValidRequest(request: unknown): boolean {
  const { expected_revision: revision, client_op_id: id, dry_run: isDryRun, ...rest } = record(request) ?? {};
  const isValidId =
    isFilled(id) && id.trim() !== '' && id.length <= 120 && [...id].every((sign) => sign >= ' ');
  const isValidRevision = Number.isSafeInteger(revision) && Number(revision) >= 0;
  return isValidId && isValidRevision && isDryRun !== true && Object.keys(rest).length === 0;
}

const isValidEntry = ({ nodeId, request, snapshot, runId }: CanvasPendingRun): boolean =>
  isFilled(nodeId) &&
  isValidRequest(request) &&
  record(snapshot?.editor) !== null &&
  Array.isArray(snapshot.references) &&
  (runId === undefined || isFilled(runId));

const requestText = ({ request, snapshot }: CanvasPendingRun): string => JSON.stringify([request, snapshot]);

/** The open run requests of one canvas and account, at most one for each node. Every method may throw. */
export class PendingRunJournal {
  private readonly journal: Journal<CanvasPendingRun>;
  private readonly scope: AccountScope;

  constructor(canvasId: string, scope: AccountScope) {
    this.scope = scope;
    this.journal = createJournal<CanvasPendingRun>({
      key: `orvx.canvas.pending.v1:${encodeURIComponent(canvasId)}`,
      idOf: ({ nodeId }) => nodeId,
      validate: isValidEntry,
      limit: { characters: 2_000_000 },
      messages: {
        unreadable: '画布原请求恢复记录无法读取，请保留本地数据并联系支持；暂不创建新任务',
        full: '本地任务记录空间不足，请联系客服',
        notSaved: '画布原请求未能完整保存，本次不创建新任务；请保留本地数据后重试',
        accountSwitched: ACCOUNT_SWITCHED,
      },
    });
  }

  read(): Map<string, CanvasPendingRun> {
    if (!isCurrentAccountScope(this.scope)) throw new UserRefusal(ACCOUNT_SWITCHED);
    return new Map(this.journal.read(this.scope).map((entry) => [entry.nodeId, entry]));
  }

  /** Adds a request, or its run id. It never replaces another request of the node. */
  put(entry: CanvasPendingRun): void {
    if (!isValidEntry(entry)) throw new UserRefusal('恢复记录不完整');
    const stored = this.read().get(entry.nodeId);
    if (
      stored &&
      (requestText(stored) !== requestText(entry) || (stored.runId ?? entry.runId) !== entry.runId)
    )
      throw new UserRefusal('此节点正在处理中');
    this.journal.put(entry, this.scope);
  }

  settle(nodeId: string, clientOpId: string): void {
    const stored = this.read().get(nodeId);
    if (!stored) return;
    if (stored.request.client_op_id !== clientOpId) throw new UserRefusal('原任务编号不一致，保留恢复记录');
    this.journal.remove([nodeId], this.scope);
  }
}
