import { type HistoryEntry, historyEntries } from '../../pages/history/results/HistoryEntry';
import { HistoryStore } from '../../pages/history/results/HistoryStore';
import { cardState } from '../../pages/tasks/cards/cardState';
import { type GenerationTask, withoutSummaries } from '../../pages/tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../pages/tasks/records/generationTaskStore';
import { canReplayTask } from '../../pages/tasks/replay/canReplayTask';
import type { SignIn } from './Flow';
import type { World } from './world/World';

/** The history page, open beside the flow's own pages: it refreshes and saves by itself, and its user saves again. */
export class HistoryUser {
  private readonly world: World;
  private readonly page: HistoryStore;

  constructor(world: World, { api, session }: Omit<SignIn, 'history'>) {
    this.world = world;
    this.page = new HistoryStore(api, session, 'domestic');
  }

  open(): void {
    this.page.start();
  }

  close(): void {
    this.page.stop();
  }

  /** The button of the history card in place of the task card's. */
  redo = (task: GenerationTask): void => {
    const entry = this.entryOf(task);
    if (entry?.task && canReplayTask(entry.task)) void this.page.redoSingleImage(entry);
  };

  resaveAny(): void {
    const shown = this.entries();
    this.resave(shown[this.world.chance.between(0, shown.length - 1)]);
  }

  /** Nothing repeats a re-save by itself: its card asks the user to. */
  retryResave(): void {
    const { resaved, chance } = this.world;
    const task = loadGenerationTasks().find(
      (each) => resaved.includes(each.id) && cardState(each).step === 'unsaved',
    );
    if (task && chance.happens(0.3)) this.resave(this.entryOf(task));
  }

  private entries(): HistoryEntry[] {
    return historyEntries(withoutSummaries(loadGenerationTasks()), this.page.getState().serverEntries);
  }

  private entryOf({ id }: GenerationTask): HistoryEntry | undefined {
    return this.entries().find(({ task }) => task?.id === id);
  }

  private resave(entry: HistoryEntry | undefined): void {
    if (!entry || this.page.getState().savingKeys.includes(entry.key)) return;
    this.world.log(`the user saves ${entry.key} again`);
    this.world.resaved.push(String(entry.task ? entry.task.id : entry.record.client_request_id));
    void this.page.resaveEntry(entry);
  }
}
