import type { BatchState, BatchWorkspace } from '../../../pages/pose/BatchWorkspace';
import { saveTarget } from '../../../pages/tasks/cards/cardActions';
import { cardState } from '../../../pages/tasks/cards/cardState';
import { saveCardResults } from '../../../pages/tasks/cards/saveCardResults';
import type { GenerationTask } from '../../../pages/tasks/records/GenerationTask';
import { RETENTION_MS } from '../../../pages/tasks/records/taskRetention';
import { canReplayTask } from '../../../pages/tasks/replay/canReplayTask';
import { replayTask } from '../../../pages/tasks/replay/replayTask';
import type { Fault, FlowSession, SignIn } from '../Flow';
import type { World } from '../world/World';

/** What an account wants: so many pictures of each garment, each paid once. */
export interface GarmentWish {
  counts: ReadonlyMap<string, number>;
  /** The user never changes the quantities, and relies on the form to order only what is missing. */
  leavesForm: boolean;
  /** The garment of each card that the user has seen finished. Such cards expire after two days. */
  made: Map<string, string>;
}

/** The outfit or pose-generation page, around its real workspace. */
export interface GarmentPage {
  workspace: Pick<
    BatchWorkspace<BatchState>,
    'start' | 'stop' | 'isBusy' | 'runners' | 'saveTask' | 'subscribe'
  > & { getState(): BatchState };
  cards(): GenerationTask[];
  /** Sets the form to these quantities. */
  fill(counts: ReadonlyMap<string, number>): Promise<void>;
  press(): void;
  /** Deals with requests that wait for the user. True when there were some. */
  handleUnsent?(): boolean;
  vary?(source: GenerationTask): Promise<GenerationTask>;
  faults?: readonly Fault[];
}

/** Longer than the simulated network ever takes to deliver a request. */
const LONGEST_JOURNEY_MS = 1_000_000;
const PLACE = {
  appearance: 'workspace',
  images: [],
  canRegenerate: true,
  isReplayable: true,
} as const;

const stepOf = (task: GenerationTask) => cardState(task).step;
const garmentOf = ({ details }: GenerationTask) =>
  details?.outfitGarmentName ?? details?.poseGarmentName ?? '';

/** Reads the cards, and asks again for every picture whose request failed, was cancelled or left no card. */
export class GarmentUser implements FlowSession {
  readonly faults: readonly Fault[];
  private readonly world: World;
  private readonly signIn: SignIn;
  private readonly wish: GarmentWish;
  private readonly openPage: () => GarmentPage;
  private page: GarmentPage;
  /** A card's button reads "提交中…". */
  private isRegenerating = false;
  private regenerated = 0;
  /** Begins anew with each order. */
  private settlingSince: number | undefined;

  constructor(world: World, signIn: SignIn, wish: GarmentWish, openPage: () => GarmentPage) {
    this.world = world;
    this.signIn = signIn;
    this.wish = wish;
    this.openPage = openPage;
    this.page = openPage();
    void this.page.workspace.start();
    const ownFaults = (this.page.faults ?? []).map(
      ([weight, name], index): Fault => [weight, name, () => this.page.faults?.[index]?.[2]()],
    );
    this.faults = [[6, 'the user switches the business mode and back', () => this.reopen()], ...ownFaults];
  }

  close(): void {
    this.page.workspace.stop();
  }

  look(): GenerationTask[] {
    const { pending } = this.page.workspace.runners.v2.getState();
    const { pending: legacy } = this.page.workspace.runners.legacy.getState();
    // Full storage can keep a request from getting a card; the footer still counts it.
    const cards = new Map([...pending, ...legacy, ...this.page.cards()].map((task) => [task.id, task]));
    for (const task of cards.values())
      if (stepOf(task) === 'done') this.wish.made.set(task.id, garmentOf(task));
    return [...cards.values()];
  }

  act(): void {
    const { page } = this;
    const cards = this.look();
    if (page.workspace.isBusy || this.isRegenerating) return;
    const unsaved = cards.find((task) => stepOf(task) === 'unsaved');
    if (page.workspace.getState().blocked) this.reopen();
    else if (unsaved && this.world.chance.happens(0.5)) this.save(unsaved);
    else if (!page.handleUnsent?.()) this.askForMissing(cards);
  }

  unfinished(): string[] {
    const { service, time } = this.world;
    this.settlingSince ??= time.now();
    const mayStillArrive = time.now() - this.settlingSince < LONGEST_JOURNEY_MS;
    const cards = this.look();
    const paid = new Set(service.paidTasks().map(({ clientRequestId }) => clientRequestId));
    const open = cards.filter((task) => {
      const { id, taskId, generationSubmissionState: state } = task;
      // Its card was due to leave, and came back with a clock that was set back.
      if (this.wish.made.has(id) && time.believed > RETENTION_MS) return false;
      if (state === 'support_required' || ['done', 'failed', 'cancelled'].includes(stepOf(task)))
        return false;
      // A request that never arrived is looked up for days.
      return Boolean(taskId) || state !== 'unknown' || mayStillArrive || paid.has(id);
    });
    return [
      ...open.map(({ id, status, message }) => `${id} has no end: ${status} ${message}`),
      ...[...this.missing(cards).keys()].map((garment) => `${garment} is still wanted`),
    ];
  }

  private askForMissing(cards: readonly GenerationTask[]): void {
    const missing = this.missing(cards);
    if (missing.size === 0) return;
    const failed = cards.find(
      (task) => stepOf(task) === 'failed' && missing.has(garmentOf(task)) && canReplayTask(task),
    );
    if (failed && this.world.chance.happens(0.4)) this.regenerate(failed);
    else void this.press(this.leavesForm ? this.wish.counts : missing);
  }

  /** After two days the form no longer knows what it has made, and its button says so. */
  private get leavesForm(): boolean {
    return this.wish.leavesForm && this.world.time.believed < RETENTION_MS;
  }

  private missing(cards: readonly GenerationTask[]): Map<string, number> {
    const { counts, made } = this.wish;
    const underWay = cards.filter(
      (task) => !made.has(task.id) && !['failed', 'cancelled'].includes(stepOf(task)),
    );
    const covered = [...made.values(), ...underWay.map(garmentOf)];
    const left = [...counts].map(
      ([garment, count]) => [garment, count - covered.filter((each) => each === garment).length] as const,
    );
    return new Map(left.filter(([, count]) => count > 0));
  }

  private hasAll(garments: ReadonlyMap<string, number>): boolean {
    this.look();
    const made = [...this.wish.made.values()];
    return [...this.wish.counts].every(
      ([garment, count]) => !garments.has(garment) || made.filter((each) => each === garment).length >= count,
    );
  }

  private reopen(): void {
    this.close();
    this.page = this.openPage();
    void this.page.workspace.start();
  }

  private async press(counts: ReadonlyMap<string, number>): Promise<void> {
    const { page } = this;
    const { chance, time, log } = this.world;
    await page.fill(counts);
    // The form shows a refused change, and the user doesn't start the old quantities.
    if (page.workspace.getState().message.tone === 'error') return;
    log(`the user wants ${[...counts].join(' ')}`);
    page.press();
    this.settlingSince = undefined;
    const { regenerated } = this;
    const pressAgain = () =>
      time.after(chance.between(50, 5_000), () => {
        // Nobody orders what is there, or what a card was just asked for. The computer may have slept for days.
        // With fewer asked for, the form can take what a card has made again for one of those.
        const isOutdated = counts === this.wish.counts ? !this.leavesForm : regenerated > 0;
        if (!isOutdated && !this.hasAll(counts) && regenerated === this.regenerated) page.press();
      });
    if (chance.happens(0.3)) {
      pressAgain();
      return;
    }
    if (page.workspace.getState().activity === 'idle' || !chance.happens(0.3)) return;
    // Impatient while the batch is prepared: the press lands when the button has just become free.
    const stop = page.workspace.subscribe(({ activity }) => {
      if (activity !== 'idle') return;
      stop();
      pressAgain();
    });
  }

  private regenerate(task: GenerationTask): void {
    const { api, session } = this.signIn;
    this.world.log(`the user regenerates ${task.id}`);
    this.isRegenerating = true;
    this.settlingSince = undefined;
    this.regenerated += 1;
    void replayTask(task, api, session, this.page.vary)
      .catch(() => {})
      .finally(() => {
        this.isRegenerating = false;
      });
  }

  private save(task: GenerationTask): void {
    const { workspace } = this.page;
    const { host, resaved, time, log } = this.world;
    log(`the user saves ${task.id}`);
    // The file that the history saved is then known by the folder chosen here.
    if (resaved.includes(task.id)) host.excusedUntil = time.now();
    void saveCardResults({
      task,
      images: task.resultImages ?? [],
      target: saveTarget(task, cardState(task), PLACE),
      isPartial: false,
      onResave: (shown, outputDir) => workspace.saveTask({ ...shown, outputDir }),
    });
  }
}
