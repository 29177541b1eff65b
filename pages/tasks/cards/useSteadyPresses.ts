import { type MouseEvent, useRef } from 'react';
import { notePress, REST } from '../../base/pressSeries';

/**
 * A click can move the cards: it closes one, makes a new one, or adds a message above them. The next click of an
 * impatient user would hit what is under the pointer then, such as another card's 重新生成, so it is ignored unless it
 * hits the same one.
 */
export function useSteadyPresses(selector: string) {
  const pressed = useRef<{ hit: Element | null; x: number; y: number; beganAt: number }>(null);
  return {
    onClickCapture(event: MouseEvent) {
      const { detail, clientX: x, clientY: y } = event;
      // Some of the buttons cost points.
      const beganAt = notePress();
      const target = event.target instanceof Element ? event.target : null;
      const hit = target?.closest(selector) ?? null;
      const last = pressed.current;
      const isResting = last && detail > 0 && Math.hypot(x - last.x, y - last.y) < REST;
      const isGoingOn = isResting && last.beganAt === beganAt && last.hit && hit;
      // Cards that are closed one after the other come under a resting pointer on purpose.
      const isStray = detail > 1 || (isGoingOn && !target?.closest('[aria-label^="关闭"]'));
      if (isStray && hit !== (last?.hit ?? null)) event.stopPropagation();
      else pressed.current = { hit, x, y, beganAt };
    },
    /** The next click is aimed at what has come under the pointer. */
    onWheelCapture() {
      pressed.current = null;
    },
  };
}
