import { memo, type PointerEvent, useMemo } from 'react';
import type { CanvasBox, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { useCanvasPainting } from '../board/useCanvasPainting';
import { useEditor } from '../editor/useEditor';
import { boundingBox, growBox, nodeBoxOf, visibleArea } from '../geometry/boardGeometry';
import styles from './CanvasMinimap.module.css';

const SIZE = { width: 264, height: 150 };
const EMPTY_FRAME = { x: 0, y: 0, width: 1000, height: 700 };

/** The whole canvas in miniature, tinted outside the visible area. A press or drag centres the view there. */
export const CanvasMinimap = memo(function CanvasMinimap() {
  const { document, view } = useEditor();
  const nodes = useSelector(document, (state) => state.nodes, Object.is);
  const frame = useMemo(() => {
    const bounds = boundingBox(nodes.map(nodeBoxOf));
    return bounds ? growBox(bounds, 40) : EMPTY_FRAME;
  }, [nodes]);

  const panToPointer = (event: PointerEvent) => {
    const box = event.currentTarget.getBoundingClientRect();
    view.panTo({
      x: frame.x + ((event.clientX - box.x) / box.width) * frame.width,
      y: frame.y + ((event.clientY - box.y) / box.height) * frame.height,
    });
  };

  return (
    <div
      role="img"
      aria-label="画布小地图"
      className={styles.minimap}
      style={SIZE}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
        panToPointer(event);
      }}
      onPointerMove={(event) => event.currentTarget.hasPointerCapture(event.pointerId) && panToPointer(event)}
    >
      <MinimapNodes nodes={nodes} frame={frame} />
      <ViewMarker frame={frame} />
    </div>
  );
});

function MinimapNodes({ nodes, frame }: { nodes: readonly CanvasNode[]; frame: CanvasBox }) {
  const ref = useCanvasPainting(frame, SIZE, (context, token) => {
    context.fillStyle = token('--ink-2');
    for (const { type, position, size } of nodes) {
      context.globalAlpha = type === 'markdown' ? 0.22 : 0.34;
      context.fillRect(position.x, position.y, Math.max(1, size.width), Math.max(1, size.height));
    }
  });
  return <canvas ref={ref} style={SIZE} />;
}

function ViewMarker({ frame }: { frame: CanvasBox }) {
  const { document, view } = useEditor();
  const area = visibleArea(
    useSelector(document, (state) => state.viewport),
    useSelector(view, (state) => state.size),
  );
  const percent = (offset: number, whole: number) => `${Math.min(100, Math.max(0, (offset / whole) * 100))}%`;
  const style = {
    left: percent(area.x - frame.x, frame.width),
    top: percent(area.y - frame.y, frame.height),
    right: percent(frame.x + frame.width - area.x - area.width, frame.width),
    bottom: percent(frame.y + frame.height - area.y - area.height, frame.height),
  };
  return <div className={styles.marker} style={style} />;
}
