import { useSelector } from '../../base/useSelector';
import type { OutfitWorkspace } from './OutfitWorkspace';

/** The workspace's state with what the form and the footer derive from it. */
export function useOutfitView(workspace: OutfitWorkspace) {
  const { runners } = workspace;
  const state = useSelector(workspace);
  const v2 = useSelector(runners.v2, ({ busy, capability }) => ({ busy, capability }));
  const isLegacyBusy = useSelector(runners.legacy, ({ busy }) => busy);
  return {
    state,
    capability: runners.capabilityOf(state.settings.model),
    busy: state.activity !== 'idle' || v2.busy || isLegacyBusy,
    total: state.garments.reduce((sum, { id }) => sum + (state.quantities[id] ?? 0), 0),
  };
}
