/*
 * Draws the faults of each request to the practice service from tables of probabilities. Every
 * `take` fills the book with the scenarios that chance has chosen, lets the base class select from
 * them, and empties it again, so that none carries over to a later request.
 */
import type { RequestKind } from '../../../service/scenarios/Scenario';
import { type AppliedScenario, ScenarioBook } from '../../../service/scenarios/ScenarioBook';
import type { Task } from '../../../service/state/Task';
import { scenariosOf, subjects } from '../../../service/subjects';
import type { Chance } from './Chance';

/** For each kind of request: a scenario's name, its probability, and its value. */
export type ScenarioRates = {
  readonly [kind in RequestKind]?: readonly (readonly [name: string, share: number, value?: unknown])[];
};

/**
 * Each row is drawn on its own, so a name can stand in several rows with different values, and one
 * request can have several scenarios added.
 */
const SHARED_RATES: ScenarioRates = {
  capabilities: [['httpStatus', 0.03, 503]],
  quote: [['httpStatus', 0.05, 503]],
  submit: [
    ['pointsRefused', 0.05],
    ['protocolUnverified', 0.01],
    ['httpStatus', 0.02, 429],
    ['gatewayReply', 0.02, 302],
    ['gatewayReply', 0.02, 307],
    ['gatewayReply', 0.02, 429],
    ['gatewayReply', 0.02, 'code'],
    ['brokenJson', 0.03],
    ['partialResult', 0.05],
    ['taskFailed', 0.08],
    ['timeoutRefunded', 0.02],
    ['needsReview', 0.03],
    ['submissionUnknown', 0.04],
  ],
  task: [
    ['httpStatus', 0.05, 502],
    ['gatewayReply', 0.05, 'error'],
    ['gatewayReply', 0.05, 'success'],
  ],
  lookup: [
    ['httpStatus', 0.05, 503],
    ['lookupAnswer', 0.1, 'accepting'],
  ],
};

/** Applies the practice service's scenarios at random, where other tests order them. */
export class RandomScenarios extends ScenarioBook {
  /** When true, no scenario is applied and every task succeeds. */
  isReliable = false;
  private readonly chance: Chance;
  private readonly ownRates: ScenarioRates;
  private readonly accepted: (task: Task) => void;

  constructor(chance: Chance, ownRates: ScenarioRates, accepted: (task: Task) => void) {
    super(scenariosOf(subjects));
    this.chance = chance;
    this.ownRates = ownRates;
    this.accepted = accepted;
  }

  override take(facts: Parameters<ScenarioBook['take']>[0]): AppliedScenario[] {
    const kind = this.isReliable ? undefined : facts.kind;
    // A flow's own rates come after the shared ones and add to them rather than replace them. In
    // reliable mode there are no rows, so no random numbers are used up either.
    const rates = kind ? [...(SHARED_RATES[kind] ?? []), ...(this.ownRates[kind] ?? [])] : [];
    for (const [name, share, value] of rates) {
      if (this.chance.happens(share)) this.add({ name, value });
    }
    const taken = super.take(facts);
    this.clear();
    // Appended in reliable mode too, so the `accepted` callback goes along whether or not a fault
    // was drawn.
    return [
      ...taken,
      { name: 'simulated', scenario: { on: ['submit'], accepted: this.accepted }, value: null },
    ];
  }
}
