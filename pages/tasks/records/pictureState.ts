import type { GenerationTask } from './GenerationTask';
import { asksFor } from './requestKey';
import { isPictureMissing, type Repeating, repeatingOf, stageOf } from './requestStage';

/** What all requests for one picture say together. */
export interface PictureState {
  /** What ordering the picture again would do, see `repeatingOf`. */
  repeating: Repeating;
  /** The request that decides; none when the picture was never ordered. */
  task?: GenerationTask;
}

export const roundOf = ({ details }: GenerationTask): number => Number(details?.pictureRound) || 1;

/** Which of several requests decides: one that is under way, else the best outcome of the last round. */
export const RANKS: readonly Repeating[] = ['wait', 'made', 'held', 'lost', 'anew'];

/** A cancelled picture isn't wanted any more. Only outfits that a restart has kept from leaving are cancelled unasked. */
const isUnwanted = (task: GenerationTask): boolean =>
  stageOf(task) === 'cancelled' && task.page !== 'outfit_batch';

function decidingRequest(key: string, tasks: readonly GenerationTask[]) {
  const requests = tasks
    .filter((task) => asksFor(task, key))
    .map((task) => ({ task, round: roundOf(task), repeating: repeatingOf(task) }));
  const counted = requests.filter(({ task }) => !isUnwanted(task));
  const last = Math.max(...counted.map(({ round }) => round));
  const rankOf = ({ round, repeating }: (typeof requests)[number]) =>
    repeating === 'wait' || round === last ? RANKS.indexOf(repeating) : RANKS.length;
  const deciding = counted.sort((a, b) => rankOf(a) - rankOf(b))[0] ?? requests[0];
  return deciding && { ...deciding, last };
}

/** The state of each picture. A form can have hundreds, so each is compared only with the requests of its own key. */
export function pictureStates(keys: readonly string[], tasks: readonly GenerationTask[]): PictureState[] {
  const named = new Map<string, GenerationTask[]>();
  for (const task of tasks) {
    const key = task.details?.pictureKey ?? '';
    const same = named.get(key);
    if (same) same.push(task);
    else named.set(key, [task]);
  }
  return keys.map((key) => {
    const deciding = decidingRequest(key, named.get(key) ?? []);
    return deciding ? { repeating: deciding.repeating, task: deciding.task } : { repeating: 'anew' };
  });
}

/**
 * Marks a new request with its round. What is ordered beside a picture that exists or is being made starts the next
 * round; what is repeated because it failed or can't be had stays in its own. So the last order decides, whatever the
 * clock says.
 */
export function withRound<Task extends GenerationTask>(task: Task, tasks: readonly GenerationTask[]): Task {
  const { details } = task;
  if (!details?.pictureKey || details.replaySourceTaskId) return task;
  // A card repeats a single picture, which doesn't make up for an order of several.
  const isSeveral = Number(task.outputCount) > 1;
  const others = tasks.filter(
    (other) => other.id !== task.id && !(isSeveral && other.details?.replaySourceTaskId),
  );
  const first = decidingRequest(details.pictureKey, others);
  if (!first) return task;
  // An earlier round that is still being made says nothing about the last one.
  const lastRound = others.filter((other) => roundOf(other) === first.last);
  const deciding = decidingRequest(details.pictureKey, lastRound) ?? first;
  const round = isPictureMissing(deciding.repeating) ? deciding.round : deciding.last + 1;
  return round === 1 ? task : { ...task, details: { ...details, pictureRound: String(round) } };
}
