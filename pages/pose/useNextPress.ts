import { shallow } from 'zustand/vanilla/shallow';
import type { OrderPlan } from '../tasks/generation-v2/planOrder';
import { useTasks } from '../tasks/records/useTasks';
import type { BatchState, BatchWorkspace } from './BatchWorkspace';

/** Each picture's progress is on its card. */
const isSameOffer = (one: OrderPlan, other: OrderPlan): boolean =>
  shallow(one.asked, other.asked) &&
  one.pictures.length === other.pictures.length &&
  one.note === other.note &&
  one.isUnderWay === other.isUnderWay;

/** What the form's button offers. */
export function useNextPress<State extends BatchState>(workspace: BatchWorkspace<State>) {
  const next = useTasks(() => workspace.next(), isSameOffer);
  const refusal = useTasks(() => workspace.refusalOf(next));
  // Where it is refused, the price is that of 再生成一批.
  const count = refusal ? next.pictures.length : next.asked.length;
  return { next, refusal, count };
}
