import { memo, useLayoutEffect, useMemo, useRef } from 'react';
import type { CanvasViewport } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { boxStyle } from '../cards/boardElements';
import { useEditor } from '../editor/useEditor';
import { buildScene, drawsShapes, LOW_DETAIL_ZOOM, sceneWithin, touchesNode } from '../geometry/scene';
import styles from './Board.module.css';
import { CanvasEdgesLayer, ConnectionPreview } from './CanvasEdgesLayer';
import { CanvasGroupLayer } from './CanvasGroupLayer';
import { MultiSelectionFrame } from './MultiSelection';
import { NodeFrame } from './NodeFrame';
import { ShapeLayer } from './ShapeLayer';
import { useBoardInput } from './useBoardInput';
import { useViewportStyle } from './useViewportStyle';

const DOT_SPACING = 16;

function placeWorld(style: CSSStyleDeclaration, { x, y, zoom }: CanvasViewport) {
  style.transform = `translate3d(${Math.round(x)}px, ${Math.round(y)}px, 0) scale(${zoom})`;
}

/** The pattern repeats, so a pan only shifts it by less than one cell and repaints nothing. */
function placeDots(style: CSSStyleDeclaration, { x, y, zoom }: CanvasViewport) {
  const cell = DOT_SPACING * zoom;
  style.setProperty('--zoom', String(zoom));
  style.transform = `translate(${Math.round(x % cell)}px, ${Math.round(y % cell)}px)`;
}

/**
 * The board renders only what lies near the viewport. Pan and zoom write one transform; React renders again only
 * when the view leaves the rendered region.
 */
export const Board = memo(function Board() {
  const { document, state, view, gestures } = useEditor();
  const boardRef = useRef<HTMLDivElement>(null);
  const worldRef = useViewportStyle(placeWorld);
  const dotsRef = useViewportStyle(placeDots);
  const nodes = useSelector(document, (current) => current.nodes, Object.is);
  const edges = useSelector(document, (current) => current.edges, Object.is);
  const selectedId = useSelector(document, (current) => current.selectedId);
  const { region, moving } = useSelector(view);
  const [tool, focusedId] = useSelector(state, (current) => [current.tool, current.focusedNodeId] as const);
  const liveId = useSelector(gestures, ({ live }) => live?.nodeId ?? null);

  const whole = useMemo(() => buildScene(nodes, edges), [nodes, edges]);
  const near = useMemo(() => sceneWithin(whole, region.area), [whole, region]);
  const asShapes = drawsShapes(region.detailZoom, nodes.length);

  // The card being dragged or edited keeps its element wherever the view goes, and so does the selected one.
  const cards = useMemo(() => {
    const shown = new Set(asShapes ? [] : near.nodes);
    return nodes.filter(
      (node) => shown.has(node) || node.id === liveId || node.id === focusedId || node.id === selectedId,
    );
  }, [nodes, near, asShapes, liveId, focusedId, selectedId]);
  const curves = useMemo(() => {
    const shown = new Set(asShapes ? [] : near.edges);
    return whole.edges.filter((edge) => shown.has(edge) || touchesNode(edge, liveId));
  }, [whole, near, asShapes, liveId]);

  useLayoutEffect(() => {
    const board = boardRef.current;
    if (!board) return;
    const measure = () => view.setSize({ width: board.clientWidth, height: board.clientHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(board);
    return () => observer.disconnect();
  }, [view]);

  return (
    <section
      ref={boardRef}
      className={styles.board}
      aria-label="画布"
      data-area="results"
      tabIndex={-1}
      data-tool={tool}
      data-shapes={asShapes}
      data-canvas-viewport-moving={moving}
      data-canvas-zoom-lod={region.detailZoom < LOW_DETAIL_ZOOM}
      {...useBoardInput(boardRef, asShapes ? near.nodes : null)}
    >
      <div ref={dotsRef} className={styles.dots} />
      <div ref={worldRef} className={styles.world}>
        <CanvasGroupLayer area={region.area} />
        {asShapes && <ShapeLayer scene={near} region={region} omittedId={liveId} />}
        <CanvasEdgesLayer edges={curves} />
        <div className={styles.cards}>
          {cards.map((node) => (
            <NodeFrame key={document.elementKey(node.id)} node={node} />
          ))}
        </div>
        <MultiSelectionFrame />
        <ConnectionPreview />
        <Marquee />
      </div>
    </section>
  );
});

function Marquee() {
  const marquee = useSelector(useEditor().gestures, (state) => state.marquee);
  return marquee && <div className={styles.marquee} style={boxStyle(marquee)} />;
}
