import { type MouseEvent, memo } from 'react';
import type { CanvasEdge, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { classNames } from '../../ui/classNames';
import { keepFromBoard } from '../cards/boardElements';
import { isNodeRunning } from '../document/canvasNodes';
import { pendingInsertPoint } from '../editor/editorState';
import { useEditor } from '../editor/useEditor';
import { edgeEndpoints, edgePathData } from '../geometry/edgeGeometry';
import type { SceneEdge } from '../geometry/scene';
import styles from './CanvasEdgesLayer.module.css';
import { EdgeFlowAnimation } from './EdgeFlowAnimation';
import { useNodeBox } from './useNodeBox';

export const CanvasEdgesLayer = memo(function CanvasEdgesLayer({ edges }: { edges: readonly SceneEdge[] }) {
  return (
    <svg className={styles.layer} aria-hidden>
      {edges.map(({ edge, source, target }) => (
        <CanvasEdgeView key={edge.id} edge={edge} source={source} target={target} />
      ))}
    </svg>
  );
});

interface CanvasEdgeViewProps {
  edge: CanvasEdge;
  source: CanvasNode;
  target: CanvasNode;
}

const CanvasEdgeView = memo(function CanvasEdgeView({ edge, source, target }: CanvasEdgeViewProps) {
  const { history, state, selection } = useEditor();
  const selected = useSelector(state, (current) => current.selectedEdgeId === edge.id);
  const { start, end } = edgeEndpoints(useNodeBox(source), useNodeBox(target));
  const path = edgePathData(start, end);
  const flowing = edge.edge_type === 'derived' && (isNodeRunning(source) || source.status === 'generating');
  const pick = { onClick: () => selection.selectEdge(edge.id), onDoubleClick: remove };
  const removeButton = { onPointerDown: keepFromBoard, onClick: remove };

  function remove(event: MouseEvent) {
    event.stopPropagation();
    state.setState({ selectedEdgeId: null });
    void history.disconnect(edge.id);
  }

  return (
    <g data-edge-id={edge.id} data-edge-type={edge.edge_type}>
      <path d={path} className={styles.pick} {...pick} />
      <path d={path} className={classNames(styles.line, selected && styles.selected)} />
      {flowing && <EdgeFlowAnimation pathD={path} />}
      {selected && (
        <g transform={`translate(${(start.x + end.x) / 2} ${(start.y + end.y) / 2})`}>
          <circle r={4.5} className={styles.disc} />
          <g transform="translate(0 -18)" className={styles.remove} {...removeButton}>
            <circle r={8.5} className={styles.disc} />
            <path d="M -3,-3 L 3,3 M 3,-3 L -3,3" />
          </g>
        </g>
      )}
    </g>
  );
});

/** The connection being dragged, or the one that waits for a choice in the insert menu. */
export function ConnectionPreview() {
  const { gestures, state } = useEditor();
  const dragged = useSelector(gestures, (current) => current.connection);
  const dropped = useSelector(state, (current) => pendingInsertPoint(current)?.connection);
  const preview = dragged ?? dropped;
  if (!preview) return null;
  return (
    <svg className={styles.layer} aria-hidden>
      <path
        d={edgePathData(preview.start, preview.end)}
        className={classNames(styles.line, styles.preview)}
      />
    </svg>
  );
}
