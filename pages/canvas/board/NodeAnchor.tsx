import { type ReactNode, useLayoutEffect, useRef } from 'react';
import type { CanvasBox } from '../../../contracts/canvas/CanvasDocument';
import { useEditor } from '../editor/useEditor';
import { nodeBoxOf, worldToScreen } from '../geometry/boardGeometry';
import styles from './NodeAnchor.module.css';

interface AnchorProps {
  side: 'above' | 'below';
  children: ReactNode;
}

/** Keeps its children centred above or below a card, at their own size whatever the zoom. */
export function NodeAnchor({ nodeId, ...rest }: AnchorProps & { nodeId: string }) {
  const { document, gestures } = useEditor();
  const getBox = () => {
    const { live } = gestures.getState();
    if (live?.nodeId === nodeId) return live.box;
    const node = document.findNode(nodeId);
    return node && nodeBoxOf(node);
  };
  return <BoardAnchor getBox={getBox} {...rest} />;
}

/**
 * Moves content centred on x clear of the rail, of a tall panel and of the window's right side, by at most half its
 * width. CSS does the measuring.
 */
const shiftIntoWindow = (x: number): string =>
  `round(clamp(-50%, min(max(0px, var(--panel-end, 80px) - ${x}px + 50%), 100vw - 8px - ${x}px - 50%), 50%), 1px)`;

/** The highest place of content that stands above a box: the top bar would cover it further up. */
const CLEAR_OF_TOP_BAR = 116;

/** Follows a box of the world through pans, zooms and drags without rendering. */
export function BoardAnchor({
  getBox,
  side,
  children,
}: AnchorProps & { getBox: () => CanvasBox | null | undefined }) {
  const { document, gestures, view } = useEditor();
  const ref = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const place = () => {
      const box = getBox();
      if (!box || !ref.current) return;
      const viewport = view.viewport();
      const { x, y: top } = worldToScreen({ x: box.x + box.width / 2, y: box.y }, viewport);
      const bottom = top + box.height * viewport.zoom;
      const y = side === 'below' ? bottom : Math.max(top, Math.min(CLEAR_OF_TOP_BAR, bottom));
      ref.current.style.translate = `${Math.round(x)}px ${Math.round(y)}px`;
      if (content.current) content.current.style.translate = shiftIntoWindow(Math.round(x));
    };
    place();
    const subscriptions = [document.subscribe(place), gestures.subscribe(place)];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  });

  return (
    <div ref={ref} className={styles.anchor}>
      <div ref={content} className={styles[side]}>
        {children}
      </div>
    </div>
  );
}
