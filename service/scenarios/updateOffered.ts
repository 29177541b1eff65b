import type { Scenario } from './Scenario';

/** A newer client is offered: `value` is good, forced, noDigest, wrongDigest or wrongSize. The version route makes it. */
export const updateOffered: Scenario = { on: ['version'] };
