import type {
  CanvasBox,
  CanvasNode,
  CanvasNodeType,
  CanvasPoint,
} from '../../../contracts/canvas/CanvasDocument';
import { beginWait } from '../../base/pressSeries';
import { NEW_NODE_SIZE } from '../document/canvasNodes';
import type { Editor } from '../editor/createEditor';
import { BRIEF_NOTICE_MS, type InsertPoint } from '../editor/editorState';
import { boxesOverlap, nodeBoxOf } from '../geometry/boardGeometry';

/** An audio node is stored as a video node. */
export type InsertKind = CanvasNodeType | 'audio';

/** Adds a node in the middle of the view, or at the end of a dropped connection. Whoever waits for it finds it selected. */
export async function insertNode(editor: Editor, kind: InsertKind, at: InsertPoint | null = null) {
  const { document, history, state, view, selection, media } = editor;
  const position = at?.position ?? gridSlot(view.visibleArea(), document.getState().nodes);
  const isWaiting = beginWait();
  history.recordHistory();
  const node = await document.addNode(kind === 'audio' ? 'video' : kind, position);
  if (!node) return;
  if (at) await document.addEdge(at.sourceNodeId, node.id, 'instruction');
  if (kind === 'audio') {
    const editor_state = { ...node.editor_state, media_type: 'audio' };
    await document.patchNode(node.id, { title: '音频节点', editor_state });
  }
  if (!document.isCurrent() || !isWaiting()) return;
  selection.selectNode(node.id);
  state.setState({ focusedNodeId: node.id });
  if (kind === 'markdown') editor.notify('已添加节点，从左侧连接点拉线到下游节点', BRIEF_NOTICE_MS);
  else media.openLocalPicker(node.id, kind === 'audio' ? kind : undefined);
}

/** New nodes cycle through a 3 × 3 grid around the centre of the view, past slots that a node covers. */
function gridSlot(area: CanvasBox, nodes: readonly CanvasNode[]): CanvasPoint {
  const slots = Array.from({ length: 9 }, (_, index) => {
    const slot = (nodes.length + index) % 9;
    return {
      x: Math.round(area.x + area.width / 2 - 360 + (slot % 3) * 360),
      y: Math.round(area.y + area.height / 2 - 200 + Math.floor(slot / 3) * 300),
    };
  });
  const isFree = (slot: CanvasPoint) =>
    !nodes.some((node) => boxesOverlap(nodeBoxOf(node), { ...slot, ...NEW_NODE_SIZE }));
  return (slots.find(isFree) ?? slots[0]) as CanvasPoint;
}
