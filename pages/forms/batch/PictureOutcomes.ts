import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { type CardStep, cardState } from '../../tasks/cards/cardState';
import { isSent } from '../../tasks/generation-v2/PendingImageRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage, loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import { REQUEST_NOT_FOUND } from '../../tasks/records/requestStage';
import { retainTasks } from '../../tasks/records/taskRetention';
import { type AskedPicture, isHeld, isTaken } from './nextPress';

const isReplayOf = ({ details }: GenerationTask, { id }: GenerationTask): boolean =>
  details?.replaySourceTaskId === id;

/** Of two requests between the same presses. The clock can be set back between a failed one and its repetition. */
const isLater = (task: GenerationTask, other: GenerationTask): boolean =>
  isReplayOf(task, other) || (!isReplayOf(other, task) && (task.createdAt ?? '') >= (other.createdAt ?? ''));

const pictureKey = ({ details }: GenerationTask): string => details?.pictureKey ?? '';

const outcomeOf = (task: GenerationTask) => ({
  state: cardState(task),
  isLost: task.details?.legacyLookupEvidence === 'not_found' || task.message === REQUEST_NOT_FOUND,
});

/**
 * The outcome of each picture of a form. Each request names its picture in `details.pictureKey`, so requests from
 * before a restart are found too. They are ordered by click, not by time, because the clock can be set back.
 */
export class PictureOutcomes {
  private readonly isOwn: (task: GenerationTask) => boolean;
  /** The step of each request when the sources were chosen. */
  private stepsAtChoice = new Map<string, CardStep>();
  /** For each request, the number of the first press that came after it. */
  private readonly followedBy = new Map<string, number>();
  private presses = 0;
  private shownKeys: readonly string[] = [];
  /** Kept across form changes, which the user may undo. */
  private readonly pressedKeys = new Set<string>();

  constructor(page: PageKey, businessMode: BusinessMode) {
    this.isOwn = isOfPage(page, businessMode);
  }

  /** Keeps the form's outcomes in the task list, whatever their number and age. Returns the release. */
  retain(): () => void {
    return retainTasks((tasks) => {
      const deciding = this.decidingTasks(tasks);
      return [...this.shownKeys, ...this.pressedKeys].flatMap((key) => deciding.get(key) ?? []);
    });
  }

  /** Ended requests no longer count: choosing a source again means it should be generated again. */
  sourcesChosen(): void {
    const own = loadGenerationTasks().filter(this.isOwn);
    this.stepsAtChoice = new Map(own.map((task) => [task.id, cardState(task).step]));
    this.pressedKeys.clear();
  }

  /** Call before the press makes its requests. */
  pressed(): void {
    this.presses += 1;
    for (const { id } of loadGenerationTasks().filter(this.isOwn)) {
      if (!this.followedBy.has(id)) this.followedBy.set(id, this.presses);
    }
    for (const key of this.shownKeys) this.pressedKeys.add(key);
  }

  /** Also notes which pictures the form shows now. */
  of<Source>(
    sources: readonly Source[],
    keyOf: (source: Source) => string,
    tasks: readonly GenerationTask[],
    journal: readonly GenerationTask[],
  ): AskedPicture<Source>[] {
    this.shownKeys = sources.map(keyOf);
    // With full storage a sent request can lack a card and exist only in the journal.
    const deciding = this.decidingTasks([...journal.filter(isSent), ...tasks]);
    return sources.map((source, index) => {
      const task = deciding.get(this.shownKeys[index] ?? '');
      return task ? { source, ...outcomeOf(task) } : { source };
    });
  }

  /** For each picture: its running request, else its last one. Of two copies of a request the later counts. */
  private decidingTasks(tasks: readonly GenerationTask[]): Map<string, GenerationTask> {
    const best = new Map<string, { task: GenerationTask; rank: number }>();
    for (const task of new Map(tasks.filter(this.isOwn).map((each) => [each.id, each])).values()) {
      const outcome = outcomeOf(task);
      const hadEnded = this.stepsAtChoice.get(task.id) === outcome.state.step;
      if (hadEnded && !isTaken(outcome) && !isHeld(outcome)) continue;
      const rank = isTaken(outcome) ? Infinity : (this.followedBy.get(task.id) ?? this.presses + 1);
      const other = best.get(pictureKey(task));
      if (!other || rank > other.rank || (rank === other.rank && isLater(task, other.task)))
        best.set(pictureKey(task), { task, rank });
    }
    return new Map([...best].map(([key, { task }]) => [key, task]));
  }
}
