import { useLayoutEffect, useRef } from 'react';
import type { CanvasBox, CanvasSize } from '../../../contracts/canvas/CanvasDocument';
import { useTheme } from '../../ui/Theme';

/** Draws in world units. `token` reads a colour of the current theme, such as "--edge". */
type Paint = (context: CanvasRenderingContext2D, token: (name: string) => string) => void;

/** Paints an area of the world into a canvas element of the given size, after each render and each change of theme. */
export function useCanvasPainting(area: CanvasBox, size: CanvasSize, paint: Paint) {
  const ref = useRef<HTMLCanvasElement>(null);
  useTheme();
  useLayoutEffect(() => {
    const canvas = ref.current;
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return;
    const [width, height] = [
      Math.round(size.width * devicePixelRatio),
      Math.round(size.height * devicePixelRatio),
    ];
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    context.reset();
    context.scale(width / area.width, height / area.height);
    context.translate(-area.x, -area.y);
    const style = getComputedStyle(canvas);
    paint(context, (name) => style.getPropertyValue(name));
  });
  return ref;
}
