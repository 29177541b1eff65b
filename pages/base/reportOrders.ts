import { createStore } from 'zustand/vanilla';
import { announce } from './announce';
import { pageWide, surroundings } from './surroundings';

/** What an order brought, or why it brought nothing. Neither for one that its user gave up. */
export interface OrderOutcome {
  made?: number;
  failure?: string;
}

export interface ReportedOrder {
  id: string;
  /** The finished order whose place it has taken with others, one for each picture. */
  partOf?: string;
  /** The page that it was placed on. */
  label: string;
  /** `preparing`: not sent yet. `unanswered`: it may have been accepted. `finishing`: its results are being saved. */
  step: 'preparing' | 'unanswered' | 'running' | 'finishing' | 'ended';
  outcome(): OrderOutcome;
}

interface OrderSource {
  subscribe(listener: () => void): () => void;
  read(): readonly ReportedOrder[];
  /** Names the results. */
  madeText?(count: number): string;
}

/** The orders of one press. */
interface Press {
  readonly label: string;
  readonly open: Set<string>;
  isAccepted: boolean;
  /** Not announced yet. */
  outcomes: OrderOutcome[];
  announcedAt: number;
}

/** Orders of a press are written one by one, and a large batch changes all the time. */
const SETTLE_MS = 500;
/** A press that takes longer is reported in parts. */
const PART_MS = 60_000;

/** How many orders of the signed-in account the service may still be making, for each store with presses and the agent. */
export const openOrders = pageWide(() => createStore<ReadonlyMap<object, number>>(() => new Map()));

const savedPictures = (count: number): string => `已保存 ${count} 张`;

function outcomeText(outcomes: readonly OrderOutcome[], madeText: (count: number) => string): string {
  const made = outcomes.reduce((sum, outcome) => sum + (outcome.made ?? 0), 0);
  const failures = outcomes.flatMap(({ failure }) => failure ?? []);
  const [reason = '', ...others] = new Set(failures);
  const counted = `${failures.length} 个未完成${others.length > 0 ? '' : `：${reason}`}`;
  return [made > 0 && madeText(made), failures.length > 1 ? counted : reason].filter(Boolean).join('，');
}

/**
 * Announces how the orders of a store go on: once when a press is accepted, and once when all of it has ended. Returns
 * the function that ends it.
 */
export function reportOrders({ subscribe, read, madeText = savedPictures }: OrderSource): () => void {
  const presses = new Set<Press>();
  let ended: ReadonlySet<string>;
  let cancel: (() => void) | undefined;

  /** An order can be over before it is first seen: refused at once, for example. */
  function addPresses(orders: readonly ReportedOrder[], isFirst: boolean): void {
    const open = new Set([...presses].flatMap((press) => [...press.open]));
    const begun = orders.filter(({ id, partOf = id, step }) =>
      step === 'ended' ? !isFirst && !open.has(id) && !ended.has(id) && !ended.has(partOf) : !open.has(id),
    );
    for (const label of new Set(begun.map((order) => order.label))) {
      const ids = begun.filter((order) => order.label === label).map(({ id }) => id);
      const announcedAt = surroundings.now();
      presses.add({ label, open: new Set(ids), isAccepted: isFirst, outcomes: [], announcedAt });
    }
    ended = new Set(orders.filter(({ step }) => step === 'ended').map(({ id }) => id));
  }

  function advance(press: Press, orders: ReadonlyMap<string, ReportedOrder>): void {
    const { label, open } = press;
    if (!press.isAccepted && [...open].some((id) => orders.get(id)?.step === 'running')) {
      press.isAccepted = true;
      announce(`${label}：已提交`);
    }
    for (const id of open) {
      const order = orders.get(id);
      if (order && order.step !== 'ended') continue;
      open.delete(id);
      if (order) press.outcomes.push(order.outcome());
    }
    if (open.size === 0) presses.delete(press);
    else if (surroundings.now() - press.announcedAt < PART_MS) return;
    const text = outcomeText(press.outcomes, madeText);
    if (text) announce(`${label}：${text}`);
    press.outcomes = [];
    press.announcedAt = surroundings.now();
  }

  function countOpen(orders: readonly ReportedOrder[]): void {
    const open = orders.filter(({ step }) => step !== 'ended');
    const sent = open.filter(({ step }) => step !== 'preparing').length;
    // The first one may leave before the next count, and its user may sign out.
    const count = sent || Math.min(open.length, 1);
    openOrders().setState((counts) => new Map(counts).set(presses, count), true);
  }

  function check(): void {
    cancel = undefined;
    const orders = read();
    addPresses(orders, false);
    const byId = new Map(orders.map((order) => [order.id, order]));
    for (const press of presses) advance(press, byId);
    countOpen(orders);
  }

  // An earlier session has announced these.
  const earlier = read();
  addPresses(earlier, true);
  countOpen(earlier);
  const unsubscribe = subscribe(() => {
    cancel ??= surroundings.after(SETTLE_MS, check);
  });
  return () => {
    unsubscribe();
    cancel?.();
    openOrders().setState((counts) => new Map([...counts].filter(([key]) => key !== presses)), true);
  };
}
