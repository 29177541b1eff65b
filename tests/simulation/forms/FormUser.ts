import { type CardStep, cardState } from '../../../pages/tasks/cards/cardState';
import { saveCardResults } from '../../../pages/tasks/cards/saveCardResults';
import type { GenerationTask } from '../../../pages/tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../../pages/tasks/records/generationTaskStore';
import { isAt, repeatingOf } from '../../../pages/tasks/records/requestStage';
import { MAX_TASKS } from '../../../pages/tasks/records/taskRetention';
import { canReplayTask } from '../../../pages/tasks/replay/canReplayTask';
import { replayTask } from '../../../pages/tasks/replay/replayTask';
import type { Fault, FlowSession, SignIn } from '../Flow';
import type { World } from '../world/World';
import { pictureName } from './pictureNames';
import type { SimulatedForm } from './SimulatedForm';
import { mayHaveForgotten } from './takenSettings';
import { promptOf, type Wish } from './Wish';

/** Card steps in which the client is still working on the request. */
const UNDER_WAY: readonly CardStep[] = ['running', 'saving', 'checking', 'unsaved'];

/** The same form may order such a picture again. */
const isNotFound = (task: GenerationTask): boolean => isAt(task, 'missing');

const stepOf = (task: GenerationTask): CardStep => cardState(task).step;
const isDone = (task: GenerationTask): boolean => stepOf(task) === 'done';
const isUnderWay = (task: GenerationTask): boolean => !isNotFound(task) && UNDER_WAY.includes(stepOf(task));
const isReplay = ({ details }: GenerationTask): boolean => Boolean(details?.replaySourceTaskId);

const FORGOTTEN_AFTER_MS = 40 * 3_600_000;

/** The texts that identify a card's request. */
const textOf = (task: GenerationTask): string =>
  [pictureName(task), task.regenerateRequest?.payload.prompt].join();

export type Replay = (task: GenerationTask, signIn: SignIn) => void;

const replayFromCard: Replay = (task, { api, session }) =>
  void replayTask(task, api, session).catch(() => {});

/** Reads only the cards, and presses again after every failure that the client reports. */
export class FormUser implements FlowSession {
  readonly faults: readonly Fault[] = [
    [8, 'the user changes a form', () => this.someForm()?.edit()],
    [6, 'the user cancels', () => this.someForm()?.cancel()],
    [4, 'the user leaves a page', () => this.leavePage()],
  ];
  private readonly world: World;
  private readonly signIn: SignIn;
  private readonly replay: Replay;
  private readonly forms: readonly SimulatedForm[];
  /** Those of the signed-in account. */
  private readonly wishes: readonly Wish[];
  /** The wish that each form was last filled in with. */
  private readonly filledIn = new Map<SimulatedForm, Wish>();

  constructor(
    world: World,
    signIn: SignIn,
    forms: readonly SimulatedForm[],
    wishes: readonly Wish[],
    replay: Replay = replayFromCard,
  ) {
    this.replay = replay;
    this.world = world;
    this.signIn = signIn;
    this.forms = forms;
    this.wishes = wishes;
  }

  close(): void {
    // The cards can have expired when this account signs in again.
    this.look();
    for (const form of this.forms) form.close();
  }

  look(): void {
    noteResults(this.wishes, loadGenerationTasks());
  }

  /** Takes the next step for each of this account's wishes. */
  act(): void {
    const tasks = loadGenerationTasks();
    noteResults(this.wishes, tasks);
    const pressed = new Set<number>();
    for (const wish of this.wishes) {
      const cards = cardsFor(wish, tasks);
      const isCovered = (photo: string) => cards.some((task) => isOf(photo, task) && isUnderWay(task));
      if (isFulfilled(wish)) {
        this.comeBack(wish);
        this.getAnother(wish, cards);
      } else if (missing(wish).every(isCovered)) {
        this.saveSometimes(cards);
        this.pressImpatiently(wish, cards);
      } else if (!pressed.has(wish.form)) {
        pressed.add(wish.form);
        if (!this.regenerateFailed(wish, cards)) this.press(wish, cards);
      }
    }
  }

  /** What this account still waits for: unfinished cards and unfulfilled wishes. */
  unfinished(): string[] {
    const open = loadGenerationTasks().filter(isUnderWay);
    const wishes = this.wishes.filter((wish) => !isFulfilled(wish) || wish.wantsAnother);
    return [
      ...open.map(({ id, status, message }) => `${id} has no end: ${status} ${message}`),
      ...wishes.map((wish) => `${promptOf(wish)} is not fulfilled`),
      ...this.forms.flatMap((form) => form.unfinished?.() ?? []),
    ];
  }

  private someForm(): SimulatedForm | undefined {
    return this.forms[this.world.chance.between(0, this.forms.length - 1)];
  }

  private leavePage(page = this.someForm()): void {
    const { time, chance } = this.world;
    if (!page) return;
    page.close();
    this.filledIn.delete(page);
    time.after(chance.between(0, 5_000), () => this.signIn.isCurrent() && page.open());
  }

  private press(wish: Wish, cards: readonly GenerationTask[]): void {
    const { chance, time, log } = this.world;
    const form = this.forms[wish.form];
    if (!form) return;
    this.fillIn(form, wish);
    const [last] = cards;
    log(`the user wants ${promptOf(wish)}${last ? ` after "${last.status}"` : ''}`);
    wish.hasOtherSetting = chance.happens(0.5);
    form.press(wish);
    if (chance.happens(0.3)) time.after(chance.between(0, 4_000), () => this.distract(form, wish));
    const pressAgain = () => this.signIn.isCurrent() && form.press(wish);
    if (chance.happens(0.2)) time.after(chance.between(50, 900), pressAgain);
  }

  /** While an order is being sent, the user does something else. */
  private distract(form: SimulatedForm, wish: Wish): void {
    if (!this.signIn.isCurrent()) return;
    this.look();
    const { chance, log } = this.world;
    const what = chance.pick(['edits the form', 'looks at another page', 'regenerates a card']);
    log(`meanwhile the user ${what}`);
    if (what === 'edits the form') form.edit();
    else if (what === 'looks at another page') this.leavePage(form);
    else this.regenerateFailed(wish, loadGenerationTasks(), 1);
  }

  /**
   * In an empty form, or one that was used for another wish, the user chooses the photos that are still missing; also
   * when the page no longer knows what it has made.
   */
  private fillIn(form: SimulatedForm, wish: Wish): void {
    if (this.filledIn.get(form) !== wish || this.isForgotten()) wish.photos = missing(wish);
    this.filledIn.set(form, wish);
  }

  /** Sometimes presses again while a request is open, which must not send it again. */
  private pressImpatiently(wish: Wish, cards: readonly GenerationTask[]): void {
    const { chance, log } = this.world;
    // The page can know of a saved picture whose card couldn't be stored, or is stored only later.
    if (mayHaveForgotten()) return;
    const form = this.forms[wish.form];
    const isAsked = wish.photos.every((photo) => cards.some((task) => isOf(photo, task)));
    const isSame = (task: GenerationTask) => textOf(task).includes(promptOf(wish));
    const open = cards.filter((task) => isSame(task) && isUnderWay(task));
    // The form says of a picture that can't be had that a press pays for it again.
    const isAwaited = (task: GenerationTask) => repeatingOf(task) !== 'lost' && form?.waitsFor?.(task);
    if (!form || !isAsked || !open.some(isAwaited) || !chance.happens(0.1)) return;
    log(`the user can't wait for ${wish.name}`);
    this.fillIn(form, wish);
    const isOpen = (photo: string) => open.some((task) => isOf(photo, task));
    // A full task list drops the oldest finished cards.
    const isListFull = loadGenerationTasks().length >= MAX_TASKS;
    const isForgotten = (photo: string) =>
      wish.made.has(photo) &&
      (this.isForgotten() || (isListFull && !cards.some((task) => isOf(photo, task) && isDone(task))));
    // The same pictures in another selection, of which at least one is under way.
    const selected = wish.allPhotos.filter(
      (photo) => isOpen(photo) || (!isForgotten(photo) && chance.happens(0.5)),
    );
    wish.photos = wish.photos.length > 1 && chance.happens(0.5) ? selected : wish.photos;
    wish.hasOtherSetting = chance.happens(0.5);
    form.press(wish);
  }

  /** After two days a page no longer knows its pictures. */
  private isForgotten(): boolean {
    return this.world.time.believed > FORGOTTEN_AFTER_MS;
  }

  private saveSometimes(cards: readonly GenerationTask[]): void {
    const { chance, log } = this.world;
    const task = cards.find((card) => stepOf(card) === 'unsaved');
    if (!task || !chance.happens(0.1)) return;
    log(`the user saves ${task.id}`);
    const { resultImages: images = [] } = task;
    saveCardResults({ task, images, target: 'any folder', isPartial: false }).catch(() => {});
  }

  /**
   * Sometimes uses the button on the failed card in place of the form's. Not after changing the form, which can't know
   * that its new order is for the same wish.
   */
  private regenerateFailed(wish: Wish, cards: readonly GenerationTask[], probability = 0.3): boolean {
    const isWanted = (photo: string) => !cards.some((task) => isOf(photo, task) && isUnderWay(task));
    const wanted = missing(wish).filter(isWanted);
    const isSame = (task: GenerationTask) => textOf(task).includes(promptOf(wish));
    const failed = cards.find(
      (task) =>
        stepOf(task) === 'failed' &&
        isSame(task) &&
        wanted.some((photo) => isOf(photo, task)) &&
        canReplayTask(task),
    );
    if (!failed || !this.world.chance.happens(probability)) return false;
    this.world.log(`the user regenerates the failed ${failed.id}`);
    replayFromCard(failed, this.signIn);
    return true;
  }

  /** Whoever was interrupted doesn't know whether the order is complete, and chooses its photos again. */
  private comeBack(wish: Wish): void {
    const form = this.forms[wish.form];
    if (!form?.pressForMissing || mayHaveForgotten() || !this.world.chance.happens(0.05)) return;
    this.world.log(`the user looks whether something of ${wish.name} is missing`);
    wish.photos = wish.allPhotos;
    this.filledIn.set(form, wish);
    form.pressForMissing(wish);
  }

  private getAnother(wish: Wish, cards: readonly GenerationTask[]): void {
    const done = cards.find((task) => !isReplay(task) && isDone(task));
    const isOpen = cards.some((task) => isReplay(task) && isUnderWay(task));
    if (!done || !wish.wantsAnother || isOpen || !canReplayTask(done)) return;
    const { chance, time, log } = this.world;
    log(`the user wants another of ${wish.name}`);
    wish.orders = 2;
    const press = () => this.replay(done, this.signIn);
    press();
    if (chance.happens(0.2)) time.after(chance.between(50, 900), () => this.signIn.isCurrent() && press());
  }
}

/** Notes what is on screen, because finished cards and their buttons expire after two days. */
export function noteResults(wishes: readonly Wish[], tasks: readonly GenerationTask[]): void {
  for (const wish of wishes) {
    const done = cardsFor(wish, tasks).filter(isDone);
    const isMade = (photo: string) => done.some((task) => isOf(photo, task));
    for (const photo of wish.allPhotos) if (isMade(photo)) wish.made.add(photo);
    const hasAnother = done.some(isReplay);
    if (isFulfilled(wish) && (hasAnother || done.length === 0)) wish.wantsAnother = false;
  }
}

const cardsFor = ({ name }: Wish, tasks: readonly GenerationTask[]): GenerationTask[] =>
  tasks.filter((task) => textOf(task).includes(`${name}，`));

const isOf = (photo: string, task: GenerationTask): boolean => pictureName(task).includes(photo);

const missing = ({ allPhotos, made }: Wish): string[] => allPhotos.filter((photo) => !made.has(photo));
const isFulfilled = (wish: Wish): boolean => missing(wish).length === 0;
