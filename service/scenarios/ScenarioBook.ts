import type { Call } from '../http/Call';
import type { RequestKind, Scenario } from './Scenario';

export interface ScenarioOrder {
  name: string;
  /** Only requests whose path begins so, that carry this client request id, or that this account sends. */
  match?: { path?: string; clientRequestId?: string; account?: string };
  /** Matching requests that pass untouched first. */
  skip?: number;
  /** How many requests it applies to; 0 for all. */
  times?: number;
  value?: unknown;
}

type OpenOrder = ScenarioOrder & AppliedScenario & { seen: number };

interface RequestFacts {
  kind: RequestKind | undefined;
  path: string;
  clientRequestId: string | null;
  account: string | null;
}

export interface AppliedScenario {
  name: string;
  scenario: Scenario;
  value: unknown;
}

/** The situations that were ordered, and how often each still applies. */
export class ScenarioBook {
  private orders: OpenOrder[] = [];
  private readonly named: Record<string, Scenario>;

  constructor(named: Record<string, Scenario> = {}) {
    this.named = named;
  }

  add(order: ScenarioOrder): void {
    const scenario = this.named[order.name];
    if (!scenario)
      throw new Error(`No scenario ${order.name}; there are: ${Object.keys(this.named).join(', ')}`);
    this.orders.push({ value: undefined, ...order, scenario, seen: 0 });
  }

  clear(): void {
    this.orders = [];
  }

  /** Whether it was ordered at all, also when it has done its work. */
  has(name: string): boolean {
    return this.orders.some((order) => order.name === name);
  }

  /** What applies to this request; each call counts as one request. */
  take(facts: RequestFacts): AppliedScenario[] {
    return this.orders.filter((order) => {
      if (!matches(order, facts)) return false;
      order.seen += 1;
      const { skip = 0, times = order.name === 'envelope' ? 0 : 1 } = order;
      return order.seen > skip && (times === 0 || order.seen <= skip + times);
    });
  }
}

function matches({ match = {}, scenario }: OpenOrder, facts: RequestFacts): boolean {
  return (
    (match.path ? facts.path.startsWith(match.path) : isMeantFor(scenario, facts)) &&
    (match.clientRequestId === undefined || match.clientRequestId === facts.clientRequestId) &&
    (match.account === undefined || match.account === facts.account)
  );
}

function isMeantFor({ on }: Scenario, { kind, account, path }: RequestFacts): boolean {
  if (on === 'all') return true;
  if (on === 'signedIn') return account !== null;
  if ('path' in on) return on.path.test(path);
  return kind !== undefined && on.includes(kind);
}

/** The value that a scenario was ordered with, when it applies to this request. */
export function orderedValue({ scenarios }: Call, name: string): string | null {
  const applied = scenarios.find((scenario) => scenario.name === name);
  return applied ? String(applied.value) : null;
}
