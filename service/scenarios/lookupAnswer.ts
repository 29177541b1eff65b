import type { Scenario } from './Scenario';

/**
 * Lookups answer `value`, whatever became of the request: accepted, accepting, rejected, failed_pre_upstream,
 * outcome_unknown or not_found. The lookup routes know how each of them reads.
 */
export const lookupAnswer: Scenario = { on: ['lookup'] };
