/*
 * Collects image references from the current selection for the agent. A multi-selection takes
 * precedence over the single selected node, and an empty selection gives an empty list.
 */
import type { CanvasAgentHandoff } from '../../../contracts/values/CanvasAgentHandoff';
import type { Editor } from '../editor/createEditor';
import { nodeAssetRecord } from '../media/nodeMedia';

/** The selected pictures that the agent can fetch, which are those with an https address. */
export function agentHandoff({ document, state, selection }: Editor): CanvasAgentHandoff {
  const { nodes, selectedId } = document.getState();
  const chosen =
    state.getState().multiSelection.length > 0
      ? selection.multiSelectedNodes()
      : nodes.filter(({ id }) => id === selectedId);
  return {
    canvasId: document.canvasId,
    assets: chosen.flatMap((node) => {
      const asset = nodeAssetRecord(node);
      // The scheme is matched in any letter case; `data:`, `blob:` and relative addresses are left
      // out along with nodes that have no image record.
      if (asset?.kind !== 'image' || !/^https:\/\//i.test(asset.url)) return [];
      return { id: `canvas-${node.id}`, name: asset.name, url: asset.url, kind: 'image', role: 'reference' };
    }),
  };
}
