import type { Collector } from '../Collector';
import type { CollectorState } from '../CollectorState';
import type { Removal } from './RemovalDialog';

export interface CollectorProps {
  collector: Collector;
  state: CollectorState;
}

export interface RemovingProps extends CollectorProps {
  /** Asks the user before the removal runs. */
  onRemove: (removal: Removal) => void;
}
