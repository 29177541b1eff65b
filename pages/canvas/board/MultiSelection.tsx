import { useMemo } from 'react';
import type { CanvasBox } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { boxStyle } from '../cards/boardElements';
import { deleteMultiSelection } from '../commands/deleteMultiSelection';
import { useEditor } from '../editor/useEditor';
import { boundingBox, growBox, nodeBoxOf } from '../geometry/boardGeometry';
import { ConnectionHandle } from './ConnectionHandle';
import styles from './MultiSelection.module.css';
import { MultiSelectionToolbar } from './MultiSelectionToolbar';
import { BoardAnchor } from './NodeAnchor';

/** The multi-selected nodes that still exist, in the order of selection, and the box around them. */
function useMultiSelection() {
  const { document, state } = useEditor();
  const ids = useSelector(state, (current) => current.multiSelection);
  const allNodes = useSelector(document, (current) => current.nodes, Object.is);
  // biome-ignore lint/correctness/useExhaustiveDependencies: findNode reads the current nodes
  return useMemo(() => {
    const nodes = ids.flatMap((id) => document.findNode(id) ?? []);
    return { ids, nodes, box: boundingBox(nodes.map(nodeBoxOf)) };
  }, [document, ids, allNodes]);
}

/** Leaves room for the titles above the cards. */
const frameAround = (box: CanvasBox): CanvasBox =>
  growBox({ ...box, y: box.y - 22, height: box.height + 22 }, 10);

/** The dashed frame, drawn in world units. Its handle connects from the node that was selected first. */
export function MultiSelectionFrame() {
  const { nodes, box } = useMultiSelection();
  const [first, second] = nodes;
  if (!box || !first || !second) return null;
  return (
    <div className={styles.frame} style={boxStyle(frameAround(box))}>
      <ConnectionHandle nodeId={first.id} side="right" label={`从这 ${nodes.length} 个节点连线`} />
    </div>
  );
}

/** The toolbar, drawn in screen pixels so that it stays readable at any zoom. */
export function MultiSelectionTools() {
  const editor = useEditor();
  const { groups, arrangement, media, selection } = editor;
  const { ids, nodes, box } = useMultiSelection();
  const arranging = useSelector(arrangement, (state) => state.running);
  const grouping = useSelector(groups, (state) => state.busy);
  const saving = useSelector(media, (state) => state.saving);
  // Stays while a deletion works through the selection, so that it can report a failure on the last node.
  if (!box || ids.length < 2) return null;
  return (
    <BoardAnchor
      getBox={() => growBox(box, 12)}
      toolbar={
        <MultiSelectionToolbar
          count={nodes.length}
          busy={arranging || grouping || saving}
          onGroup={() => groups.create(selection.multiSelectedNodes())}
          onArrange={() => arrangement.arrangeNodes(new Set(ids))}
          onDelete={() => deleteMultiSelection(editor)}
          onSaveToLibrary={() => media.saveNodesMedia(selection.multiSelectedNodes(), 'library')}
        />
      }
    />
  );
}
