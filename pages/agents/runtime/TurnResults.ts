import type { StoreApi } from 'zustand/vanilla';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { createLimiter } from '../../../contracts/values/createLimiter';
import { asArray } from '../../../contracts/values/records';
import { initialOutputDir } from '../../api/outputFolders';
import { readStoredJson } from '../../base/readStoredJson';
import { writeWithReserve } from '../../base/storageReserve';
import { surroundings } from '../../base/surroundings';
import { isWritten } from '../../base/writeIfRoom';
import { saveResultOnce } from '../../tasks/saving/saveResultOnce';
import { needsOtherFolder, saveOutcomeMessage, saveResultsForPreview } from '../../tasks/saving/saveResults';
import type { AgentView } from '../conversation/AgentWorkspaceState';
import { type AgentToolCall, type AgentTurnState, isTurnFinished } from '../conversation/reduceTurnEvent';
import { toolResultMedia } from '../conversation/toolResultMedia';

export interface NotedTurn {
  turnId: string;
  conversationId: string;
  outputDir: string;
  /** Whose folder it is. */
  businessMode: BusinessMode;
  since: number;
  /** Of each step, by its call id. */
  savedPaths?: Record<string, readonly string[]>;
  /** The results of a stopped step that are saved. They belong to no other turn, and more may follow. */
  lateIds?: readonly string[];
}

const MAX_TURNS = 50;
/** After that the addresses of the results have expired. */
const KEPT_MS = 14 * 24 * 60 * 60_000;
/** Longer than any task takes. Later results of a stopped turn are found when its conversation is opened. */
const AWAITED_MS = 60 * 60_000;

/** Local steps keep their own files, and other steps generate nothing. */
const isGeneration = ({ name }: AgentToolCall): boolean => name.endsWith('_generate');
const isOver = ({ status }: AgentToolCall): boolean => status === 'done' || status === 'failed';

/** In a finished turn: its tasks go on, and may still deliver. */
export const isOpenStep = (step: AgentToolCall): boolean => isGeneration(step) && !isOver(step);

/**
 * Saves what the agent generates into the folder of the image page. A turn is noted when its message has arrived, and
 * until its results are files. After a restart its events are replayed, and the host doesn't write a file twice.
 */
export class TurnResults {
  readonly #store: StoreApi<AgentView>;
  readonly #key: string;
  readonly #businessMode: BusinessMode;
  readonly #queues = new Map<string, ReturnType<typeof createLimiter>>();

  constructor(store: StoreApi<AgentView>, accountScope: string, businessMode: BusinessMode) {
    this.#store = store;
    this.#key = `orvx-agent-unsaved-v1:${accountScope}`;
    this.#businessMode = businessMode;
  }

  /** The conversations to read again: with unsaved turns that aren't known whole or still deliver. Retries the others. */
  retry(): string[] {
    const { turns } = this.#store.getState();
    return this.read().flatMap(({ turnId, conversationId, since, lateIds }) => {
      const turn = turns[turnId];
      const isAwaited = surroundings.now() - since < AWAITED_MS;
      if (!turn || !isTurnFinished(turn)) return lateIds && !isAwaited ? [] : conversationId;
      void this.save(turn);
      return isAwaited && turn.tools.some(isOpenStep) ? conversationId : [];
    });
  }

  /** How many turns still have results to come, or to be saved. A stopped one counts until its first are. */
  countOpen(): number {
    const { turns } = this.#store.getState();
    return this.read().filter(({ turnId, since, lateIds }) => {
      const turn = turns[turnId];
      const isStopped = turn && isTurnFinished(turn) && turn.tools.some(isOpenStep);
      return !lateIds && (!isStopped || surroundings.now() - since < AWAITED_MS);
    }).length;
  }

  /** False when storage is full: the message must then stay in its journal, which finds the turn again. */
  expect(conversationId: string, turnId: string, businessMode = this.#businessMode): boolean {
    const turns = this.read();
    if (turns.some((entry) => entry.turnId === turnId)) return true;
    const outputDir = initialOutputDir('multi_image', businessMode);
    const since = surroundings.now();
    return this.#write([...turns, { turnId, conversationId, outputDir, businessMode, since }]);
  }

  /** In turn, because a stopped step may get more results while its first are being saved. */
  save(turn: AgentTurnState): Promise<void> {
    const inTurn = this.#queues.get(turn.id) ?? createLimiter(1);
    this.#queues.set(turn.id, inTurn);
    return inTurn(() => this.#save(turn));
  }

  async #save(turn: AgentTurnState): Promise<void> {
    const entry = this.read().find(({ turnId }) => turnId === turn.id);
    if (!entry) return;
    // A step of a stopped turn delivers without an end of its own.
    const steps = turn.tools.filter((step) => isGeneration(step) && (isOver(step) || isTurnFinished(turn)));
    const lateIds = steps.filter(isOpenStep).flatMap((step) => toolResultMedia(step).map(({ id }) => id));
    if (entry.lateIds && lateIds.every((id) => entry.lateIds?.includes(id))) return;
    const saved = await Promise.all(steps.map((step) => this.#saveStep(entry, step)));
    if (!isTurnFinished(turn) || !saved.every(Boolean)) return;
    this.#write(
      this.read().flatMap((other) => {
        if (other.turnId !== turn.id) return other;
        return lateIds.length > 0 ? { ...other, lateIds } : [];
      }),
    );
  }

  async #saveStep(
    { turnId, outputDir, businessMode, savedPaths }: NotedTurn,
    step: AgentToolCall,
  ): Promise<boolean> {
    const media = toolResultMedia(step);
    const images = media.map(({ url }) => url);
    if (images.length === 0) return isOver(step);
    const onceFor = `${turnId} ${step.callId}`;
    const outcome = await saveResultOnce(
      `${onceFor} ${images.length} ${outputDir}`,
      (paths) => saveResultsForPreview({ images, savedPaths: paths, outputDir, baseName: 'Agent', onceFor }),
      { savedPaths: savedPaths?.[step.callId] },
    );
    const saved = saveOutcomeMessage(outcome, media[0]?.kind === 'video' ? '个视频' : '张图片');
    const tone = outcome.complete ? 'success' : 'error';
    const isRefused = needsOtherFolder({ text: saved, tone });
    this.#write(
      this.read().map((entry) =>
        entry.turnId === turnId
          ? {
              ...entry,
              // The user can only choose another one on the image page.
              ...(isRefused && { outputDir: initialOutputDir('multi_image', businessMode) }),
              savedPaths: { ...entry.savedPaths, [step.callId]: outcome.savedPaths },
            }
          : entry,
      ),
    );
    const folder = outcome.savedPaths.find(Boolean)?.replace(/[\\/][^\\/]*$/, '');
    const savedIn = folder ? ` · 保存位置：${folder}` : '';
    const text = saved + (isRefused ? '（“图片生成”页面的输出目录）' : savedIn);
    this.#store.setState(({ saves }) => ({ saves: { ...saves, [step.callId]: { text, tone } } }));
    return outcome.complete;
  }

  read(): NotedTurn[] {
    const stored = asArray(readStoredJson(this.#key)) as NotedTurn[];
    return stored.filter(({ since }) => surroundings.now() - since < KEPT_MS);
  }

  #write(turns: NotedTurn[]): boolean {
    return writeWithReserve(() => isWritten(this.#key, JSON.stringify(turns.slice(-MAX_TURNS))));
  }
}
