import { type MouseEvent, useRef } from 'react';
import { notePress } from '../../base/pressSeries';

/**
 * A click can move the cards: it closes one, or adds a message above them. The second click of a double click would
 * hit what is under the pointer then, such as another card's 重新生成, so it is ignored unless it hits the same one.
 */
export function useSteadyPresses(selector: string) {
  const pressed = useRef<Element | null>(null);
  return (event: MouseEvent) => {
    // Some of the buttons cost points.
    notePress();
    const hit = event.target instanceof Element ? event.target.closest(selector) : null;
    if (event.detail > 1 && hit !== pressed.current) event.stopPropagation();
    else pressed.current = hit;
  };
}
