import { createStore } from 'zustand/vanilla';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { type CardState, cardState } from '../../tasks/cards/cardState';
import type { GenerationV2Workflow } from '../../tasks/generation-v2/GenerationV2Workflow';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import {
  isPressRefused,
  nothingAsked,
  notUnderWay,
  type OrderPlan,
  picturesFor,
  planOrder,
} from '../../tasks/generation-v2/planOrder';
import type { QuoteOptions, WorkflowState } from '../../tasks/generation-v2/WorkflowState';
import { whileReplacing } from '../../tasks/generation-v2/whileReplacing';
import { followLegacyPageTask, type LegacyPageApi } from '../../tasks/legacy/legacyPageRequest';
import { needsLegacyRecovery } from '../../tasks/legacy/needsLegacyRecovery';
import { type LegacyPageOutcome, refusalOfAll } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage, pageHistory, pageTasks } from '../../tasks/records/generationTaskStore';
import { isBeingOrdered } from '../../tasks/records/orderedPictures';
import { pictureStates } from '../../tasks/records/pictureState';
import { retainTasks } from '../../tasks/records/taskRetention';
import { watchUntil } from '../../tasks/records/watchUntil';
import { type Message, noMessage } from '../../ui/Tone';

/** A filled-in form. Each source gives one picture. */
export interface BatchForm<Source> {
  sources: readonly Source[];
  /** The `requestKey` of each source's picture, in the same order. */
  keys: readonly string[];
  /** Without a photo, a press can only continue what was left; else when there are no sources. */
  isEmpty?: boolean;
  /** How its notes count the sources, if not as pictures; see `leftOutNote`. */
  unit?: string;
  /** Vessa 3.5 is chosen. */
  isV2: boolean;
  /** With Vessa 3.5: where the files go. */
  outputDir: QuoteOptions['outputDir'];
  /** Why it can't be ordered as it is filled in. */
  refusal?: string;
  /** Called at the press, before anything is sent; see `useUnfinishedOrder`. */
  remember?: () => { replaced: readonly string[] };
  /** Names all pictures that the form shows, where a press never asks for some of them. */
  shownKeys?: readonly string[];
}

/** A picture of the form and its state; no state means it was never requested. */
export interface AskedPicture<Source> {
  source: Source;
  /** The request that decides. */
  task?: GenerationTask;
  state?: CardState;
}

/**
 * Shows a message beside the button until the next one, the next press or the next change of the form, and only as long
 * as `holds`.
 */
export type Say = (message: Message, holds?: () => boolean) => void;

/**
 * How a form sends its requests: on the legacy route or the v2 route. `say` is silent once the press is outdated. What a
 * route throws becomes the message.
 */
export interface BatchRoutes<Source> {
  legacy(sources: Source[], say: Say): Promise<LegacyPageOutcome[]>;
  /** Uploads what the requests need, and makes them; they are priced and sent together. */
  v2(sources: Source[], say: Say): Promise<PendingImageRequest[]>;
}

/** The part of `GenerationRunner` that a press uses. */
export type OrderRunner = Pick<GenerationV2Workflow, 'beginQuote' | 'recoverPending' | 'cancelReplaced'> &
  Pick<WorkflowState, 'busy' | 'pending'>;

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
  private readonly underWay: string;
  /** The pictures of the form at its last press. */
  private pressedKeys: readonly string[] = [];
  /** Counts presses and changes of the form. */
  private turn = 0;
  private stopWatching = () => {};

  /** `underWay`: why a press is refused while all pictures are being made. */
  constructor(api: LegacyPageApi, page: PageKey, businessMode: BusinessMode, underWay: string) {
    this.api = api;
    this.place = [page, businessMode];
    this.underWay = underWay;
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
    const release = retainTasks((tasks) => {
      const own = tasks.filter(isOfPage(...this.place));
      return pictureStates(this.pressedKeys, own).flatMap(({ task }) => task ?? []);
    });
    return () => {
      release();
      this.stopWatching();
    };
  }

  /** The state of each picture, and what the next press asks for. `pending` are the page's v2 requests. */
  read(
    {
      sources,
      keys,
      isEmpty = sources.length === 0,
      unit,
    }: Pick<BatchForm<Source>, 'sources' | 'keys' | 'isEmpty' | 'unit'>,
    pending: readonly PendingImageRequest[],
    tasks?: readonly GenerationTask[],
  ): { pictures: AskedPicture<Source>[]; next: OrderPlan } {
    const next = planOrder(keys, pending, pageHistory(...this.place, tasks), isEmpty, unit);
    const pictures = sources.map((source, place) => {
      const task = next.pictures[place]?.task;
      return task ? { source, task, state: cardState(task) } : { source };
    });
    return { pictures, next };
  }

  /**
   * Sends what the form showed as its next press, or says why not. Ignored while the press before is still being sent.
   * Resolves when the button is free again.
   */
  async press(
    form: BatchForm<Source>,
    shown: OrderPlan,
    routes: BatchRoutes<Source>,
    runner: OrderRunner,
  ): Promise<void> {
    if (this.getState().pressed || runner.busy) return;
    const { left } = shown;
    if (left.length > 0)
      return this.whilePressed(shown, () =>
        runner.recoverPending(
          left.map(({ id }) => id),
          { outputDir: form.outputDir },
        ),
      );
    if (form.refusal) return this.tell({ text: form.refusal, tone: 'warning' });
    // 重新生成 on a card may have begun to make some of them since the form was rendered.
    const wanted = notUnderWay(shown.asked, runner.pending, pageHistory(...this.place));
    if (wanted.length === 0) return this.refuse(form, shown, runner);
    // With full storage, an order that began before the page was opened anew has no records yet.
    const isOrdered = (key: string) => isBeingOrdered(this.place, key);
    const asked = wanted.filter((key) => !isOrdered(key));
    if (asked.length === 0)
      return this.tell({ text: this.underWay, tone: 'warning' }, () => wanted.every(isOrdered));
    this.pressedKeys = form.shownKeys ?? form.keys;
    const { replaced = [] } = form.remember?.() ?? {};
    const sourcesFor = (keys: readonly string[]) => picturesFor(keys, form.sources, form.keys);
    const send = async (say: Say) => {
      if (!form.isV2) {
        const refusal = refusalOfAll(await routes.legacy(sourcesFor(asked), say));
        if (refusal.text) say(refusal);
        return;
      }
      const build = (keys: readonly string[]) =>
        // The upload message is outdated once the requests are made.
        routes.v2(sourcesFor(keys), say).finally(() => say(noMessage));
      await runner.beginQuote(build, { asked, outputDir: form.outputDir });
    };
    return this.whilePressed({ ...shown, asked }, (say) =>
      whileReplacing(this.place, { asked, replaced }, runner, () => send(say)),
    );
  }

  /** Call on every change of the form: what was said about it is outdated. */
  formChanged = (): void => void this.beginTurn();

  tell: Say = (message, holds) => {
    this.stopWatching();
    this.store.setState({ message });
    if (holds)
      this.stopWatching = watchUntil(
        () => !holds(),
        () => this.tell(noMessage),
      );
  };

  /** Says why until the button would order something again; of a form that has nothing to order, until all is made. */
  private refuse(form: BatchForm<Source>, { asked }: OrderPlan, { pending }: OrderRunner): void {
    const { keys, shownKeys = keys, unit } = form;
    const wanted = asked.length > 0 ? asked : keys;
    const text = nothingAsked(wanted, pending, pageHistory(...this.place), this.underWay, unit);
    this.tell({ text, tone: 'warning' }, () => {
      const history = pageHistory(...this.place);
      return keys.length > 0
        ? isPressRefused(keys, [], history)
        : pictureStates(shownKeys, history).some(({ repeating }) => repeating === 'wait');
    });
  }

  private beginTurn(): Say {
    this.turn += 1;
    const { turn } = this;
    this.tell(noMessage);
    return (message, holds) => {
      if (turn === this.turn) this.tell(message, holds);
    };
  }

  private async whilePressed(pressed: OrderPlan, send: (say: Say) => Promise<unknown>): Promise<void> {
    const say = this.beginTurn();
    this.store.setState({ pressed });
    await withMinimumDuration(send(say).catch((error) => say(failureMessage(error))));
    this.store.setState({ pressed: null });
  }
}
