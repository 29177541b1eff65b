import type { RequestKind } from '../../service/scenarios/Scenario';
import { type AppliedScenario, ScenarioBook } from '../../service/scenarios/ScenarioBook';
import type { Task } from '../../service/state/Task';
import type { Chance } from './Chance';

/** How often a request meets a situation, and the value that goes with it. */
const SITUATIONS: {
  readonly [kind in RequestKind]?: readonly [name: string, share: number, value?: unknown][];
} = {
  capabilities: [['httpStatus', 0.03, 503]],
  quote: [['httpStatus', 0.05, 503]],
  submit: [
    ['pointsRefused', 0.05],
    ['protocolUnverified', 0.01],
    ['httpStatus', 0.02, 429],
    ['brokenJson', 0.03],
    ['partialResult', 0.05],
    ['taskFailed', 0.08],
    ['timeoutRefunded', 0.02],
    ['needsReview', 0.03],
    ['submissionUnknown', 0.04],
  ],
  task: [['httpStatus', 0.05, 502]],
  lookup: [
    ['httpStatus', 0.05, 503],
    ['lookupAnswer', 0.1, 'accepting'],
  ],
};

/** Lets chance bring about the practice service's own situations, where other tests order them. */
export class ServiceMoods extends ScenarioBook {
  /** Then every request is carried out and brings its pictures. */
  isCalm = false;
  private readonly chance: Chance;
  private readonly accepted: (task: Task) => void;

  constructor(chance: Chance, accepted: (task: Task) => void) {
    super();
    this.chance = chance;
    this.accepted = accepted;
  }

  override take(facts: Parameters<ScenarioBook['take']>[0]): AppliedScenario[] {
    const situations = (!this.isCalm && facts.kind && SITUATIONS[facts.kind]) || [];
    for (const [name, share, value] of situations) {
      if (this.chance.happens(share)) this.add({ name, value });
    }
    const taken = super.take(facts);
    this.clear();
    return [
      ...taken,
      { name: 'simulated', scenario: { on: ['submit'], accepted: this.accepted }, value: null },
    ];
  }
}
