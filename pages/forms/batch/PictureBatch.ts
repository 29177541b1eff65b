import { createStore } from 'zustand/vanilla';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import type { GenerationV2Workflow } from '../../tasks/generation-v2/GenerationV2Workflow';
import { pendingTasksForDraft } from '../../tasks/generation-v2/generationDraftKey';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { WorkflowState } from '../../tasks/generation-v2/WorkflowState';
import { followLegacyPageTask, type LegacyPageApi } from '../../tasks/legacy/legacyPageRequest';
import { needsLegacyRecovery } from '../../tasks/legacy/needsLegacyRecovery';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { pageTasks } from '../../tasks/records/generationTaskStore';
import { whileOrdered } from '../../tasks/records/orderedPictures';
import { type Message, noMessage } from '../../ui/Tone';
import { type AskedPicture, type NextPress, nextPress, withoutTaken } from './nextPress';
import { PictureOutcomes } from './PictureOutcomes';

/** A filled-in form. Each source gives one picture. */
export interface BatchForm<Source> {
  sources: readonly Source[];
  /** The key of a source's request, see `PictureOutcomes`. */
  keyOf(source: Source): string;
  /** The key of the whole form, when the v2 model is chosen. */
  draftKey: string | undefined;
}

/** How a form sends its requests: on the legacy route or the v2 route. */
export interface BatchRoutes<Source> {
  legacy(sources: Source[]): Promise<LegacyPageOutcome[]>;
  /** Uploads what the requests need, and makes them; they are priced and sent together. */
  v2(sources: Source[]): Promise<PendingImageRequest[]>;
}

interface PictureBatchState<Source> {
  /** The submission in progress; the form keeps its texts from the press meanwhile. */
  readonly pressed: NextPress<Source> | null;
  readonly message: Message;
}

/** The presses of a form that generates many pictures at once: each asks only for the pictures that are missing. */
export class PictureBatch<Source> {
  private readonly store = createStore<PictureBatchState<Source>>(() => ({
    pressed: null,
    message: noMessage,
  }));
  private readonly api: LegacyPageApi;
  private readonly place: [PageKey, BusinessMode];
  private readonly outcomes: PictureOutcomes;

  constructor(api: LegacyPageApi, page: PageKey, businessMode: BusinessMode) {
    this.api = api;
    this.place = [page, businessMode];
    this.outcomes = new PictureOutcomes(page, businessMode);
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  /** Also polls requests left by a restart, sooner than the recovery would. Returns the function that ends it. */
  start(): () => void {
    const open = pageTasks(...this.place).filter((task) => needsLegacyRecovery(task, Infinity));
    for (const task of open) if (task.taskId) void followLegacyPageTask({ api: this.api }, task);
    return this.outcomes.retain();
  }

  /** Call whenever the user chooses sources, also the same ones again. */
  sourcesChosen(): void {
    this.outcomes.sourcesChosen();
  }

  /** The state of each picture, and what the next press asks for. `pending` are the page's v2 requests. */
  read(
    { sources, keyOf, draftKey }: BatchForm<Source>,
    pending: readonly PendingImageRequest[],
    tasks: readonly GenerationTask[] = pageTasks(...this.place),
  ): { pictures: AskedPicture<Source>[]; next: NextPress<Source> } {
    const pictures = this.outcomes.of(sources, keyOf, tasks, pending);
    const requests = draftKey ? pendingTasksForDraft(pending, draftKey) : [];
    return { pictures, next: nextPress(pictures, requests) };
  }

  /**
   * Sends what the form showed as its next press. False when the press is ignored: the one before is still being
   * sent, or every picture is in progress.
   */
  press(
    form: BatchForm<Source>,
    shown: NextPress<Source>,
    routes: BatchRoutes<Source>,
    v2: Pick<GenerationV2Workflow, 'beginQuote'> & Pick<WorkflowState, 'busy' | 'pending'>,
  ): boolean {
    if (this.getState().pressed || v2.busy) return false;
    const next = withoutTaken(shown, this.read(form, v2.pending).pictures);
    if (next.isUnderWay) return false;
    this.outcomes.pressed();
    this.store.setState({ pressed: next, message: noMessage });
    const { draftKey, keyOf } = form;
    const pictureKeys = next.sources.map(keyOf);
    const sent = draftKey
      ? // The upload message is outdated once the requests are made.
        v2.beginQuote(() => routes.v2(next.sources).finally(() => this.tell(noMessage)), {
          draftKey,
          pictureKeys,
        })
      : whileOrdered(this.place, pictureKeys, () => this.sendLegacy(next.sources, routes));
    void withMinimumDuration<unknown>(sent).finally(() => this.store.setState({ pressed: null }));
    return true;
  }

  tell = (message: Message): void => this.store.setState({ message });

  private async sendLegacy(sources: Source[], { legacy }: BatchRoutes<Source>): Promise<void> {
    const answers = await legacy(sources);
    const refused = answers.filter(({ step }) => step === 'failed');
    const [first] = refused;
    // One refused picture among others is reported by its own card.
    if (first && refused.length === answers.length) this.tell({ text: first.message, tone: 'error' });
  }
}
