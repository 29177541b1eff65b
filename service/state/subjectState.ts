import type { ServiceState } from './ServiceState';

/**
 * Declares the state of one subject and returns its accessor: `const jobs = subjectState(() => new Map())`, then
 * `jobs(call.state)`. It is created on first use and dropped by a reset.
 */
export function subjectState<Own>(create: (state: ServiceState) => Own): (state: ServiceState) => Own {
  const created = new WeakMap<ServiceState, Own>();
  return (state) => {
    if (!created.has(state)) created.set(state, create(state));
    return created.get(state) as Own;
  };
}
