import { type CardStep, cardState } from '../../../pages/tasks/cards/cardState';
import type { OrderPlan } from '../../../pages/tasks/generation-v2/planOrder';
import { type GenerationTask, isSplitSummary, isUnsaved } from '../../../pages/tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../../pages/tasks/records/generationTaskStore';
import { isAt, RESULT_LOST } from '../../../pages/tasks/records/requestStage';
import { canReplayTask } from '../../../pages/tasks/replay/canReplayTask';
import { replayTask } from '../../../pages/tasks/replay/replayTask';
import type { Fault, FlowHistory, FlowSession, SignIn } from '../Flow';
import { mayHaveForgotten } from '../forms/takenSettings';
import { filesOf } from '../world/filesOf';
import type { World } from '../world/World';

/** One page during one sign-in. */
export interface ItemPage {
  /**
   * The paid button, with the form filled in for these items. `isImpatient`: they have been ordered. A button that is
   * left alone gives its note.
   */
  press(items: readonly string[], isImpatient: boolean): Promise<unknown>;
  /** The form knows how its photos were last ordered, also after a restart. */
  hasMemory?: boolean;
  /** While a request of the last press is like this, an equal press sends nothing. */
  waitsFor?(task: GenerationTask): boolean;
  /** What the page shows as open besides its cards. */
  unfinished?(): string[];
  /** The page offers to cancel these requests. */
  unsent(): readonly GenerationTask[];
  /** The paid button of the empty form: it sends them. */
  continueUnsent?(): Promise<unknown>;
  /** The user changes a value and changes it back. */
  edit(): void;
  /** The user gives up what was not sent yet. */
  cancel(): void;
  close(): void;
}

export interface ItemOrder extends Pick<FlowHistory, 'bridge'> {
  items: readonly string[];
  itemOfCard(task: GenerationTask): string;
  itemOfRequest(request: Record<string, unknown>): string;
  open(signIn: SignIn): ItemPage;
}

const isMade = (note: unknown): boolean => String(note).includes('已生成过');

/**
 * Nobody presses a disabled button, or pays again for pictures that are made. Who only can't wait doesn't press any that
 * would charge again: with full storage, the form can know of pictures whose cards still show them as running.
 */
export const isLeftAlone = (
  { isUnderWay, note }: Pick<OrderPlan, 'isUnderWay' | 'note'>,
  isImpatient: boolean,
): boolean => isUnderWay || isMade(note) || (isImpatient && note.includes('重新扣点'));

/** Its pictures are paid for, and the disk has no room for them. */
const isWithoutRoom = (task: GenerationTask): boolean => isUnsaved(task) && !task.details?.[RESULT_LOST];

export const isRunning = (task: GenerationTask): boolean =>
  Boolean(task.taskId) && (cardState(task).step === 'running' || isWithoutRoom(task));

/** Its reply was lost. Independent of the client's own test, whose faults would otherwise keep this user from pressing. */
export const isUnanswered = (task: GenerationTask): boolean =>
  isWithoutRoom(task) ||
  (!task.taskId &&
    task.generationSubmissionState === 'unknown' &&
    !task.resultImages?.length &&
    !isUnsaved(task));

const UNDER_WAY: readonly CardStep[] = ['running', 'saving', 'checking', 'unsaved'];

const isLost = (task: GenerationTask): boolean => isAt(task, 'missing');
const isUnderWay = (task: GenerationTask): boolean =>
  !isLost(task) && UNDER_WAY.includes(cardState(task).step);

/** Outlives the sign-in: cards expire, and after a restart the user fills in the same form. */
interface Memory {
  readonly all: readonly string[];
  readonly missing: Set<string>;
  last?: { items: string[]; earlier: Set<string>; at: number };
}

/** After three minutes the page may learn that a request never arrived. An equal press then sends another. */
const IMPATIENT_MS = 150_000;

/** Asks for every item that is neither made nor under way by its cards, whenever the button is free. */
export class ItemUser implements FlowSession {
  readonly faults: readonly Fault[] = [
    [8, 'the user changes the form', () => this.page.edit()],
    [8, 'the user cancels', () => this.page.cancel()],
  ];
  private readonly world: World;
  private readonly signIn: SignIn;
  private readonly order: ItemOrder;
  private readonly page: ItemPage;
  private readonly memory: Memory;
  private isPressed = false;

  constructor(world: World, signIn: SignIn, order: ItemOrder, page: ItemPage, memory: Memory) {
    this.world = world;
    this.signIn = signIn;
    this.order = order;
    this.page = page;
    this.memory = memory;
  }

  look(): GenerationTask[] {
    const cards = loadGenerationTasks().filter((task) => !isSplitSummary(task));
    for (const task of cards)
      if (cardState(task).step === 'done') this.memory.missing.delete(this.order.itemOfCard(task));
    return cards;
  }

  act(): void {
    const { chance, log } = this.world;
    const cards = this.look();
    if (this.isPressed) return;
    const covered = cards.filter(isUnderWay).map(this.order.itemOfCard);
    const items = [...this.memory.missing].filter((item) => !covered.includes(item));
    const unsent = this.page.unsent().map(this.order.itemOfCard);
    const isWanted = unsent.every((item, place) => items.includes(item) && unsent.indexOf(item) === place);
    if (unsent.length > 0 && chance.happens(0.3)) {
      log('the user cancels what was not sent');
      this.page.cancel();
    } else if (unsent.length > 0 && isWanted && this.page.continueUnsent && chance.happens(0.5)) {
      log(`the user continues ${unsent.join()} in an empty form`);
      this.hold(this.page.continueUnsent());
    } else if (items.length > 0) {
      log(`the user wants ${items.join()}`);
      this.memory.last = {
        items,
        earlier: new Set(cards.map(({ id }) => id)),
        at: this.world.time.now(),
      };
      this.press(items);
    } else if (this.memory.missing.size === 0 && this.page.hasMemory && !mayHaveForgotten()) {
      if (!chance.happens(0.1)) return;
      log('the user chooses all again, to see whether something is missing');
      this.press(this.memory.all, true);
    } else if (this.page.waitsFor && chance.happens(0.2)) this.pressImpatiently(cards);
  }

  unfinished(): string[] {
    const open = loadGenerationTasks().filter(isUnderWay);
    return [
      ...open.map(({ id, status, message }) => `${id} has no end: ${status} ${message}`),
      ...[...this.memory.missing].map((item) => `${item} is missing`),
      ...(this.isPressed ? ['the button stays busy'] : []),
      ...(this.page.unfinished?.() ?? []),
    ];
  }

  close(): void {
    this.page.close();
  }

  private pressImpatiently(cards: readonly GenerationTask[]): void {
    const { last } = this.memory;
    const isWaitedFor = (task: GenerationTask) => !last?.earlier.has(task.id) && this.page.waitsFor?.(task);
    if (!last || this.world.time.now() - last.at > IMPATIENT_MS || !cards.some(isWaitedFor)) return;
    // An earlier request that never arrived stays unanswered for good, and says nothing of this one.
    const isOpen = (item: string) =>
      cards.some(
        (task) => !last.earlier.has(task.id) && isUnanswered(task) && this.order.itemOfCard(task) === item,
      );
    const open = last.items.filter(isOpen);
    // Some ask only for what they don't see coming.
    const items = open.length > 0 && this.world.chance.happens(0.5) ? open : last.items;
    this.world.log(`the user can't wait for ${items.join()}`);
    this.press(items, true);
  }

  /** While an order is being sent, the user does something else. */
  private distract(): void {
    const { chance, log } = this.world;
    const isMissing = (task: GenerationTask) => this.memory.missing.has(this.order.itemOfCard(task));
    const failed = this.look().find(
      (task) => isMissing(task) && cardState(task).step === 'failed' && canReplayTask(task),
    );
    const isEdit = !failed || chance.happens(0.5);
    log(`meanwhile the user ${isEdit ? 'changes the form' : `regenerates ${failed.id}`}`);
    if (isEdit) this.page.edit();
    else replayTask(failed, this.signIn.api, this.signIn.session).catch(() => {});
  }

  private press(items: readonly string[], isImpatient = false): void {
    const { chance, time } = this.world;
    if (chance.happens(0.2))
      time.after(chance.between(0, 4_000), () => this.signIn.isCurrent() && this.distract());
    this.hold(this.page.press(items, isImpatient).then((note) => isMade(note) && this.lookForFiles()));
  }

  /** A card can expire before it was seen. */
  private lookForFiles(): void {
    const { host, service, log } = this.world;
    log('  the button says that they are made');
    const isSaved = (file: string) => host.saved.some(({ picture }) => picture === file);
    for (const task of service.paidTasks())
      if (task.owner.username === this.signIn.account && filesOf(task).some(isSaved))
        this.memory.missing.delete(this.order.itemOfRequest(task.request));
  }

  /** The button is busy until the page has answered. */
  private hold(pressed: Promise<unknown>): void {
    this.isPressed = true;
    void pressed
      .catch((error) => this.world.log(`  the page says: ${error}`))
      .finally(() => {
        this.isPressed = false;
      });
  }
}
