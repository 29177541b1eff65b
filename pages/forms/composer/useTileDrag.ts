import { type DragEvent, useState } from 'react';
import type { TileDrag } from './ReferenceTile';

/** Tiles that are dragged to the place of another one. */
export function useTileDrag(onMove: (id: string, targetId: string) => void): (id: string) => TileDrag {
  const [drag, setDrag] = useState<{ id: string; target?: string }>();
  const over = (event: DragEvent, target: string) => {
    if (!drag) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'move';
    if (drag.target !== target) setDrag({ ...drag, target });
  };
  return (id) => ({
    state: drag?.id === id ? 'dragged' : drag?.target === id ? 'target' : 'resting',
    onDragStart: (event) => {
      if (document.elementFromPoint(event.clientX, event.clientY)?.closest('button'))
        return event.preventDefault();
      event.dataTransfer.effectAllowed = 'move';
      event.dataTransfer.setData('text/plain', '');
      event.dataTransfer.setDragImage(document.createElement('canvas'), 0, 0);
      setDrag({ id });
    },
    onDragOver: (event) => over(event, id),
    onDrop: (event) => {
      if (!drag) return;
      event.preventDefault();
      setDrag(undefined);
      onMove(drag.id, id);
    },
    onDragEnd: () => setDrag(undefined),
  });
}
