import { type FocusEvent, type KeyboardEvent, memo, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { CanvasNodeCard, type CardActions } from '../cards/CanvasNodeCard';
import { runningLabel } from '../cards/runningLabel';
import { moveByArrowKey } from '../commands/moveByArrowKey';
import { openTextEdit } from '../commands/saveTextEdit';
import { nodeName } from '../document/canvasNodes';
import type { Editor } from '../editor/createEditor';
import { useEditor } from '../editor/useEditor';
import { PORT_SIDES } from '../geometry/boardGeometry';
import { ConnectionHandle } from './ConnectionHandle';
import styles from './NodeFrame.module.css';
import { useNodeBox } from './useNodeBox';

/** Places one card on the board, with its ports. */
export const NodeFrame = memo(function NodeFrame({ node }: { node: CanvasNode }) {
  const editor = useEditor();
  const { document, state, gestures, media, selection, view } = editor;
  const { id } = node;
  const { x, y, width, height } = useNodeBox(node);
  const [selected, run] = useSelector(
    document,
    (current) => [current.selectedId === id, current.runs[id]] as const,
  );
  const focused = useSelector(state, (current) => current.focusedNodeId === id);
  const multiSelected = useSelector(state, (current) => current.multiSelection.includes(id));
  const [moving, linkTarget] = useSelector(gestures, ({ live, linkTargetId }) => [
    live?.nodeId === id,
    linkTargetId === id,
  ]);
  const uploading = useSelector(media, ({ uploadingNodeIds }) => uploadingNodeIds.includes(id));
  const actions = useMemo(() => cardActions(editor, id), [editor, id]);
  // Ports and hover buttons are mounted on demand, which keeps the cards that a pan brings in cheap.
  const [hovered, setHovered] = useState(false);
  const engaged = hovered || focused;
  const frameRef = useRef<HTMLElement>(null);

  useLayoutEffect(() => {
    const frame = frameRef.current;
    if (!focused || !frame || frame.contains(frame.ownerDocument.activeElement)) return;
    const { focusedPort } = state.getState();
    const port = focusedPort && frame.querySelector<HTMLElement>(`[data-port=${focusedPort}]`);
    (port ?? frame).focus({ preventScroll: true });
  }, [focused, state]);
  const onFocus = (event: FocusEvent) => {
    state.setState({ focusedNodeId: id, focusedPort: undefined });
    const byKeyboard = event.target === event.currentTarget && event.target.matches(':focus-visible');
    if (byKeyboard) view.reveal({ x, y, width, height });
  };
  const onBlur = (event: FocusEvent) => {
    if (!event.currentTarget.contains(event.relatedTarget)) state.setState({ focusedNodeId: null });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget) return;
    if (event.key === 'Enter' || event.key === ' ') {
      if (event.shiftKey) selection.toggleNode(id);
      else selection.selectNode(id);
    } else if (selected) moveByArrowKey(editor, node, event);
  };

  return (
    <article
      ref={frameRef}
      className={styles.frame}
      style={{ translate: `${x}px ${y}px`, width, height, zIndex: node.z_index }}
      aria-label={nodeName(node)}
      aria-current={selected || multiSelected}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard selects a card through its frame
      tabIndex={0}
      data-node-id={id}
      data-moving={moving}
      data-link-target={linkTarget}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      onFocus={onFocus}
      onBlur={onBlur}
      onKeyDown={onKeyDown}
    >
      <CanvasNodeCard
        node={node}
        selected={selected}
        engaged={engaged}
        runningLabel={runningLabel(node, run)}
        uploading={uploading}
        actions={actions}
      />
      {engaged && PORT_SIDES.map((side) => <ConnectionHandle key={side} nodeId={id} side={side} />)}
    </article>
  );
});

function cardActions(editor: Editor, id: string): CardActions {
  const { document, media, mediaFit, selection } = editor;
  return {
    onSelect: () => selection.selectNode(id),
    onReplaceLocal: () => media.openLocalPicker(id),
    onReplaceAsset: () => media.openAssetPicker(id),
    onExpandText: () => openTextEdit(editor, id),
    onMediaDimensions: mediaFit.fitNodeToMedia,
    onVideoDuration: (node, seconds) => void document.persistVideoMetadata(node, seconds),
  };
}
