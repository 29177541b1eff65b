import { createStore } from 'zustand/vanilla';
import type { CanvasNode, CanvasRun } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { safeUserMessage } from '../../../contracts/errors/safeUserMessage';
import { isSameJson } from '../../../contracts/values/records';
import { beginWait, isAfterPress } from '../../base/pressSeries';
import { surroundings } from '../../base/surroundings';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { isNodeBusy, isVideoNode, nodeDownloadUrl } from '../document/canvasNodes';
import { canvasErrorMessage } from '../document/canvasProtocol';
import { placesBeside } from '../document/placesBeside';
import { isTerminalRun } from '../runs/runStatus';
import type { CanvasDocumentStore } from '../store/createCanvasDocument';
import { type ConcatParams, isConcatNode, validateConcatParams } from './concatParams';

interface ConcatState {
  /** "create-unknown": a node was asked for and not confirmed. "unknown": the same for a run. */
  phase: 'idle' | 'create-unknown' | 'unknown' | 'pending' | 'ended';
  /** The card of the latest join. */
  targetId: string | null;
  busy: boolean;
  error: string;
  notice: string;
}

const GAP_TO_SOURCE = 80;
const JUST_JOINED = '视频刚刚拼接完成；要再拼接一次，请停 3 秒再点';

const ENDINGS: Record<string, string> = {
  failed: '视频拼接失败，可修改片段后重试',
  cancelled: '原任务已取消；取消不保证已停止服务端处理',
};

/**
 * The joins of one panel. Each gets a card of its own and is never run twice; only a card whose "运行" opened the panel
 * is joined anew.
 */
export class VideoConcat {
  readonly store = createStore<ConcatState>(() => ({
    phase: 'idle',
    targetId: null,
    busy: false,
    error: '',
    notice: '',
  }));
  readonly id = surroundings.randomUuid();
  private readonly document: CanvasDocumentStore;
  private readonly isAtWork: (node: CanvasNode) => boolean;
  /** The card whose join is to be replaced. */
  private readonly rerunId: string | null;
  private params: ConcatParams | undefined;
  /** The target's run before the last submit, which says nothing about that submit. */
  private earlierRunId: string | undefined;
  private succeededAt: number | undefined;

  constructor(
    document: CanvasDocumentStore,
    isAtWork: (node: CanvasNode) => boolean,
    rerunId: string | null = null,
  ) {
    this.document = document;
    this.isAtWork = isAtWork;
    this.rerunId = rerunId;
    this.store.setState({ targetId: rerunId });
  }

  get initialParams(): ConcatParams | undefined {
    const stored = this.target?.editor_state.canvas_derivative_spec?.params;
    return this.params ?? (Array.isArray(stored?.clips) ? (stored as unknown as ConcatParams) : undefined);
  }

  get recoveryOnly(): boolean {
    const { target } = this;
    if (!target) return false;
    // Another panel may have submitted it.
    const { recoveryNodeIds, submittingNodeIds } = this.document.getState();
    return (
      this.isWaiting || isNodeBusy(target) || [...recoveryNodeIds, ...submittingNodeIds].includes(target.id)
    );
  }

  /** Whether the panel goes on with this when it is opened for the card, or for a new join. */
  isFor(rerunId: string | null): boolean {
    const { busy, phase, targetId } = this.store.getState();
    const isAtWork = busy || this.recoveryOnly;
    if (rerunId) return isAtWork && targetId === rerunId;
    return isAtWork || (!this.rerunId && phase !== 'create-unknown');
  }

  async submit(params: ConcatParams): Promise<void> {
    const { store, document } = this;
    if (store.getState().busy || this.recoveryOnly || !document.isCurrent()) return;
    if (isSameJson(params, this.params) && isAfterPress(this.succeededAt))
      return store.setState({ notice: JUST_JOINED });
    store.setState({ busy: true, error: '', notice: '' });
    try {
      await withMinimumDuration(this.send(params));
    } catch (error) {
      store.setState({ error: canvasErrorMessage(error, '拼接操作未完成，请重试') });
    }
    store.setState({ busy: false });
    this.followRun();
  }

  /** The document polls the run, and recovers one whose reply was lost. */
  followRun(): void {
    const { store, document } = this;
    const { targetId, busy } = store.getState();
    if (!targetId || busy || !this.isWaiting) return;
    const run = document.getState().runs[targetId];
    if (run && run.run_id !== this.earlierRunId) this.take(run);
    else if (document.recoveryNeeded(targetId)) store.setState({ error: '正在恢复连接' });
    else store.setState({ phase: 'idle', error: '本次运行未提交成功，请检查画布提示后重试' });
  }

  private get target(): CanvasNode | undefined {
    return this.document.findNode(this.store.getState().targetId);
  }

  private get isWaiting(): boolean {
    return ['unknown', 'pending'].includes(this.store.getState().phase);
  }

  private take(run: CanvasRun): void {
    const fallback = ENDINGS[run.status];
    if (run.status === 'succeeded') this.succeededAt = surroundings.now();
    this.store.setState({
      phase: isTerminalRun(run) ? 'ended' : 'pending',
      error: fallback ? safeUserMessage(run.error_message, fallback) : '',
      notice: fallback ? '' : run.status === 'succeeded' ? '视频拼接完成' : '正在处理',
    });
  }

  /** Repeated after every wait, because the videos and the service's offer may have changed. */
  private check(params: ConcatParams, unavailable = '视频拼接当前不可用'): void {
    const { models, nodes } = this.document.getState();
    const offer = models?.derivatives?.actions?.video_concat;
    if (offer?.available !== true || !this.document.isCurrent())
      throw new UserRefusal(offer?.reason || unavailable);
    validateConcatParams(params, nodes);
    for (const [index, { source_node_id: id }] of params.clips.entries()) {
      if (nodes.some((node) => node.id === id && this.isAtWork(node)))
        throw new UserRefusal(`片段 ${index + 1} 正在处理，请等它完成后再拼接`);
    }
  }

  private async send(params: ConcatParams): Promise<void> {
    const { store, document, target } = this;
    const isWaiting = beginWait();
    const { phase } = store.getState();
    if (phase === 'create-unknown') {
      throw new UserRefusal('目标节点创建结果尚未确认，请刷新画布并选择已创建的拼接节点，勿重复新建');
    }
    this.check(params, '视频拼接能力尚未确认');
    if (!(await document.flushLayout())) throw new UserRefusal('布局尚未保存，请重试');
    this.check(params);
    this.params = params;
    const isFree = target && isVideoNode(target) && (!nodeDownloadUrl(target) || target.id === this.rerunId);
    const id = isFree ? target.id : await this.createTarget(params);
    if (!isFree && isWaiting()) document.select(id);
    const spec = { action: 'video_concat', params: { ...params } };
    const changes = {
      title: '拼接视频',
      editor_state: { media_type: 'video', canvas_derivative_spec: spec },
    };
    if (!(await document.patchNode(id, changes))) throw new UserRefusal('拼接参数未能保存，请重试；尚未运行');
    this.check(params);
    this.earlierRunId = document.getState().runs[id]?.run_id;
    store.setState({ phase: 'unknown' });
    await document.runNode(id);
  }

  private async createTarget({ clips: [first] }: ConcatParams): Promise<string> {
    const { store, document } = this;
    const source = document.findNode(first?.source_node_id ?? null) as CanvasNode;
    const [position = source.position] = placesBeside(source, GAP_TO_SOURCE, 1, document.getState().nodes);
    store.setState({ phase: 'create-unknown' });
    const node = await document.addNode('video', position);
    if (!node) throw new UserRefusal('目标节点创建结果尚未确认，请刷新画布确认，勿重复新建');
    store.setState({ phase: 'idle', targetId: node.id });
    return node.id;
  }
}

/** Holds the panel's joins, which stay while other cards are selected and while the panel is closed. */
export function createConcats(document: CanvasDocumentStore, isAtWork: (node: CanvasNode) => boolean) {
  const store = createStore(() => ({ concat: new VideoConcat(document, isAtWork) }));
  document.subscribe(() => store.getState().concat.followRun());

  /** A join that was under way when the client ended. */
  function findRunning(): CanvasNode | undefined {
    const { nodes, recoveryNodeIds } = document.getState();
    return nodes.find(
      (node) => isConcatNode(node) && (isNodeBusy(node) || recoveryNodeIds.includes(node.id)),
    );
  }

  return {
    getState: store.getState,
    subscribe: store.subscribe,

    /** Call before the panel is shown. With a card's id, it shows the card's join and runs it again. */
    open(rerunId: string | null = null): void {
      const { concat } = store.getState();
      const running = rerunId || concat.store.getState().targetId ? undefined : findRunning();
      if (running) concat.store.setState({ targetId: running.id, phase: 'pending' });
      else if (!concat.isFor(rerunId))
        store.setState({ concat: new VideoConcat(document, isAtWork, rerunId) });
    },
  };
}
