import { type ReactNode, useLayoutEffect, useRef } from 'react';
import type { CanvasBox, CanvasPoint } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { useEditor } from '../editor/useEditor';
import { boxesOverlap, boxOnScreen, growBox, nodeBoxOf, titleBoxOf } from '../geometry/boardGeometry';
import { type Obstacle, placeClear } from '../geometry/placeClear';
import styles from './NodeAnchor.module.css';

interface AnchorProps {
  toolbar: ReactNode;
  panel?: ReactNode;
}

/** Keeps the toolbar and the panel of a card beside it, at their own size whatever the zoom. */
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

const EDGE = 8;
const ABOVE = 28;
/** Clears the ports. */
const BESIDE = 20;
/** A title is never covered, a card only where there is no other room. */
const COSTS = { title: 1e6, floating: 1e4, card: 10 };

const sizeOf = ({ offsetWidth: width, offsetHeight: height }: HTMLElement) => ({ width, height });

/** Follows a box of the world through pans, zooms and drags without rendering. */
export function BoardAnchor({
  getBox,
  toolbar,
  panel,
}: AnchorProps & { getBox: () => CanvasBox | null | undefined }) {
  const { document, state, gestures, view } = useEditor();
  // An open panel leaves less room.
  useSelector(state, (current) => current.panel);
  const toolbarRef = useRef<HTMLDivElement>(null);
  const panelRef = useRef<HTMLDivElement>(null);
  const last = useRef<{ situation: string; toolbarAt: CanvasPoint; panelAt: CanvasPoint }>(null);

  useLayoutEffect(() => {
    const [bar, below] = [toolbarRef.current, panelRef.current];
    const editor = bar?.parentElement;
    if (!bar || !below || !editor) return;
    const floating = [...editor.children].filter(
      (each): each is HTMLElement => each instanceof HTMLElement && each.dataset.floating !== undefined,
    );
    const composer = floating.find(({ dataset }) => dataset.floating === 'composer');

    const place = () => {
      const box = getBox();
      if (!box) return;
      const viewport = view.viewport();
      const [card, title] = [boxOnScreen(box, viewport), boxOnScreen(titleBoxOf(box), viewport)];
      const stage = { x: 0, y: 0, ...sizeOf(editor) };
      const corner = editor.getBoundingClientRect();
      const isInSight = boxesOverlap(card, stage);
      const obstacles: Obstacle[] = [{ box: title, cost: COSTS.title }];
      const keepClear = (own: CanvasBox) => obstacles.push({ box: growBox(own, EDGE), cost: COSTS.floating });
      for (const each of floating) {
        const { x, y, width, height } = each.getBoundingClientRect();
        if (each !== composer) keepClear({ x: x - corner.x, y: y - corner.y, width, height });
      }

      const put = (element: HTMLElement, wished: CanvasPoint, cardCost: number): CanvasPoint => {
        const size = sizeOf(element);
        const around = { box: growBox(card, BESIDE), cost: cardCost };
        const at = isInSight
          ? placeClear(size, wished, growBox(stage, -EDGE), [...obstacles, around])
          : wished;
        const { offsetLeft, offsetTop } = element;
        element.style.translate = `${Math.round(at.x - offsetLeft)}px ${Math.round(at.y - offsetTop)}px`;
        keepClear({ ...at, ...size });
        return at;
      };
      // What grows while the user types into it stays where it is, as far as it has room.
      const situation = JSON.stringify([card, stage, floating.length]);
      const before = last.current?.situation === situation ? last.current : undefined;
      const putBeside = (element: HTMLElement, earlier: CanvasPoint | undefined, beside: number) => {
        // The tools of a card that is out of sight are, too. Those of one just outside would cover the top bar.
        const y = isInSight ? beside : -stage.height;
        return earlier
          ? put(element, earlier, 0)
          : put(element, { x: card.x + (card.width - element.offsetWidth) / 2, y }, COSTS.card);
      };

      const above = Math.min(card.y - ABOVE, title.y - 4) - bar.offsetHeight;
      const toolbarAt = putBeside(bar, before?.toolbarAt, above);
      // At the bottom of the window, unless the title or the toolbar is there.
      if (composer) put(composer, { x: composer.offsetLeft, y: composer.offsetTop }, 0);
      const panelAt = putBeside(below, before?.panelAt, card.y + card.height + BESIDE);
      last.current = { situation, toolbarAt, panelAt };
    };
    place();
    const observer = new ResizeObserver(place);
    for (const each of [editor, bar, below, ...floating]) observer.observe(each);
    const subscriptions = [document.subscribe(place), gestures.subscribe(place)];
    return () => {
      observer.disconnect();
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  });

  return (
    <>
      <div ref={toolbarRef} className={styles.toolbar}>
        {toolbar}
      </div>
      <div ref={panelRef} className={styles.panel}>
        {panel}
      </div>
    </>
  );
}
