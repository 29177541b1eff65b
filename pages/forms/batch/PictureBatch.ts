import { createStore } from 'zustand/vanilla';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { type CardState, cardState } from '../../tasks/cards/cardState';
import type { GenerationV2Workflow } from '../../tasks/generation-v2/GenerationV2Workflow';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { notUnderWay, type OrderPlan, picturesFor, planOrder } from '../../tasks/generation-v2/planOrder';
import type { WorkflowState } from '../../tasks/generation-v2/WorkflowState';
import { followLegacyPageTask, type LegacyPageApi } from '../../tasks/legacy/legacyPageRequest';
import { needsLegacyRecovery } from '../../tasks/legacy/needsLegacyRecovery';
import { type LegacyPageOutcome, refusalOfAll } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage, pageHistory, pageTasks } from '../../tasks/records/generationTaskStore';
import { pictureStates } from '../../tasks/records/pictureState';
import { retainTasks } from '../../tasks/records/taskRetention';
import { type Message, noMessage } from '../../ui/Tone';

/** A filled-in form. Each source gives one picture. */
export interface BatchForm<Source> {
  sources: readonly Source[];
  /** The `requestKey` of each source's picture, in the same order. */
  keys: readonly string[];
  /** Vessa 3.5 is chosen. */
  isV2: boolean;
  /** With Vessa 3.5: where the files go. */
  outputDir: string;
}

/** A picture of the form and its state; no state means it was never requested. */
export interface AskedPicture<Source> {
  source: Source;
  state?: CardState;
}

/** How a form sends its requests: on the legacy route or the v2 route. */
export interface BatchRoutes<Source> {
  legacy(sources: Source[]): Promise<LegacyPageOutcome[]>;
  /** Uploads what the requests need, and makes them; they are priced and sent together. */
  v2(sources: Source[]): Promise<PendingImageRequest[]>;
}

interface PictureBatchState {
  /** The submission in progress; the form keeps its texts from the press meanwhile. */
  readonly pressed: OrderPlan | null;
  readonly message: Message;
}

/** The presses of a form that generates many pictures at once: each asks only for the pictures that are missing. */
export class PictureBatch<Source> {
  private readonly store = createStore<PictureBatchState>(() => ({ pressed: null, message: noMessage }));
  private readonly api: LegacyPageApi;
  private readonly place: [PageKey, BusinessMode];
  /** The pictures of the form at its last press. */
  private pressedKeys: readonly string[] = [];

  constructor(api: LegacyPageApi, page: PageKey, businessMode: BusinessMode) {
    this.api = api;
    this.place = [page, businessMode];
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  /**
   * Polls requests left by a restart sooner than the recovery would, and keeps the outcomes of the last press in the
   * task list, whatever their number and age. Returns the function that ends it.
   */
  start(): () => void {
    const open = pageTasks(...this.place).filter((task) => needsLegacyRecovery(task, Infinity));
    for (const task of open) if (task.taskId) void followLegacyPageTask({ api: this.api }, task);
    return retainTasks((tasks) => {
      const own = tasks.filter(isOfPage(...this.place));
      return pictureStates(this.pressedKeys, own).flatMap(({ task }) => task ?? []);
    });
  }

  /** The state of each picture, and what the next press asks for. `pending` are the page's v2 requests. */
  read(
    { sources, keys }: BatchForm<Source>,
    pending: readonly PendingImageRequest[],
    tasks?: readonly GenerationTask[],
  ): { pictures: AskedPicture<Source>[]; next: OrderPlan } {
    const next = planOrder(keys, pending, pageHistory(...this.place, tasks), sources.length === 0);
    const pictures = sources.map((source, place) => {
      const task = next.pictures[place]?.task;
      return task ? { source, state: cardState(task) } : { source };
    });
    return { pictures, next };
  }

  /**
   * Sends what the form showed as its next press. False when the press is ignored: the one before is still being
   * sent, or every picture is in progress.
   */
  press(
    form: BatchForm<Source>,
    shown: OrderPlan,
    routes: BatchRoutes<Source>,
    v2: Pick<GenerationV2Workflow, 'beginQuote'> & Pick<WorkflowState, 'busy' | 'pending'>,
  ): boolean {
    if (this.getState().pressed || v2.busy) return false;
    const asked = notUnderWay(shown.asked, v2.pending, pageHistory(...this.place));
    if (asked.length === 0) return false;
    this.pressedKeys = form.keys;
    const sourcesFor = (keys: readonly string[]) => picturesFor(keys, form.sources, form.keys);
    const build = (keys: readonly string[]) =>
      // The upload message is outdated once the requests are made.
      routes.v2(sourcesFor(keys)).finally(() => this.tell(noMessage));
    this.whilePressed({ ...shown, asked }, () =>
      form.isV2
        ? v2.beginQuote(build, { asked, outputDir: form.outputDir })
        : this.sendLegacy(sourcesFor(asked), routes),
    );
    return true;
  }

  /** Sends what earlier presses of a form that is empty now have prepared. False when there is nothing. */
  continueLeft(
    shown: OrderPlan,
    v2: Pick<GenerationV2Workflow, 'recoverPending'> & Pick<WorkflowState, 'busy'>,
  ): boolean {
    if (shown.left.length === 0) return false;
    const ids = shown.left.map(({ id }) => id);
    if (!this.getState().pressed && !v2.busy) this.whilePressed(shown, () => v2.recoverPending(ids));
    return true;
  }

  tell = (message: Message): void => this.store.setState({ message });

  private whilePressed(pressed: OrderPlan, send: () => Promise<unknown>): void {
    this.store.setState({ pressed, message: noMessage });
    void withMinimumDuration(send()).finally(() => this.store.setState({ pressed: null }));
  }

  private async sendLegacy(sources: Source[], { legacy }: BatchRoutes<Source>): Promise<void> {
    const refusal = refusalOfAll(await legacy(sources));
    if (refusal.text) this.tell(refusal);
  }
}
