/*
 * Lists the service's subjects and merges their scenarios into one record by name. The keys of the
 * object literal serve only to keep the entries sorted: Object.values drops them and keeps the
 * order in which they are written.
 */
import { accountSubject } from './account/accountSubject';
import { agentRuntimeSubject } from './agent-runtime/agentRuntimeSubject';
import { agentAccessSubject } from './agentAccess/agentAccessSubject';
import { canvasSubject } from './canvas/canvasSubject';
import { digitalHumanSubject } from './digital-human/digitalHumanSubject';
import { ecommerceSetSubject } from './ecommerce-set/ecommerceSetSubject';
import { hotCollectorSubject } from './hot-collector/hotCollectorSubject';
import { poseSubject } from './pose/poseSubject';
import { productSubject } from './product/productSubject';
import { coreSubject } from './routes/coreSubject';
import type { Subject } from './Subject';
import type { Scenario } from './scenarios/Scenario';
import { templateSubject } from './templates/templateSubject';
import { videoSubject } from './video/videoSubject';

/** Keep sorted. Two subjects with the same route, control or scenario name fail the start. */
export const subjects: Subject[] = Object.values({
  account: accountSubject,
  agentAccess: agentAccessSubject,
  agentRuntime: agentRuntimeSubject,
  canvas: canvasSubject,
  core: coreSubject,
  digitalHuman: digitalHumanSubject,
  ecommerceSet: ecommerceSetSubject,
  hotCollector: hotCollectorSubject,
  pose: poseSubject,
  product: productSubject,
  templates: templateSubject,
  video: videoSubject,
});

/**
 * Compares scenario names only; routes and controls are not looked at here.
 */
export function scenariosOf(all: Subject[]): Record<string, Scenario> {
  const named: Record<string, Scenario> = {};
  // A subject may leave out its scenarios, which then count as none.
  for (const [name, scenario] of all.flatMap(({ scenarios = {} }) => Object.entries(scenarios))) {
    // Without this check the later scenario would silently replace the earlier one of the same
    // name.
    if (name in named) throw new Error(`Duplicate scenario: ${name}`);
    named[name] = scenario;
  }
  return named;
}
