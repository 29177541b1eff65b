import type { CanvasBox, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { useEditor } from '../editor/useEditor';
import { nodeBoxOf } from '../geometry/boardGeometry';

/** The node's box, following the pointer while this node is dragged or resized. Other drags cause no render. */
export function useNodeBox(node: CanvasNode): CanvasBox {
  const liveBox = useSelector(useEditor().gestures, ({ live }) =>
    live?.nodeId === node.id ? live.box : null,
  );
  return liveBox ?? nodeBoxOf(node);
}
