import { useLayoutEffect, useRef } from 'react';
import type { CanvasViewport } from '../../../contracts/canvas/CanvasDocument';
import { useEditor } from '../editor/useEditor';

/** Keeps an element's style in step with the viewport without rendering. `apply` must be a stable function. */
export function useViewportStyle(apply: (style: CSSStyleDeclaration, viewport: CanvasViewport) => void) {
  const { document } = useEditor();
  const ref = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const style = ref.current?.style;
    if (!style) return;
    apply(style, document.getState().viewport);
    return document.subscribe(({ viewport }, before) => {
      if (viewport !== before.viewport) apply(style, viewport);
    });
  }, [document, apply]);
  return ref;
}
