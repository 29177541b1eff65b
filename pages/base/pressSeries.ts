import type { MouseEvent as ReactMouseEvent } from 'react';
import { pageWide, surroundings } from './surroundings';

/** An impatient user clicks again after less than this. */
const PAUSE_MS = 3_000;
const DOUBLE_CLICK_MS = 500;
/** A hand that clicks on without aiming moves the pointer by fewer pixels than this. */
const REST = 8;
/** A finger that taps twice leaves the screen in between. */
const TOUCH_REST = 24;

interface Place {
  clientX: number;
  clientY: number;
}

const isNear = (press: Press, { clientX, clientY }: Place): boolean =>
  Math.hypot(press.clientX - clientX, press.clientY - clientY) < press.rest;

const isIn = (box: DOMRect | undefined, { clientX, clientY }: Place): boolean =>
  box !== undefined &&
  clientX >= box.left &&
  clientX <= box.right &&
  clientY >= box.top &&
  clientY <= box.bottom;

interface Press extends Place {
  control: Element | null;
  rest: number;
  /** The buttons that were there when it began, whether or not a menu or a dialog covered them. */
  buttons: ReadonlyMap<EventTarget, DOMRect>;
  /** When the page had shown what came of it, on the clock of `event.timeStamp`. */
  doneAt: number;
}

/** What was pressed or dropped where the pointer still rests. */
let earlier: readonly Press[] = [];

/** Without those that show only under the pointer: nobody has seen them before they are there. */
const shownButtons = (): Press['buttons'] =>
  new Map(
    [...document.querySelectorAll('button')]
      .filter((button) => button.checkVisibility({ opacityProperty: true, visibilityProperty: true }))
      .map((button) => [button, button.getBoundingClientRect()]),
  );

/** The clicks that follow each other closely on one control. */
const series = pageWide<{ control?: Element; beganAt: number; lastAt: number }>(() => ({
  beganAt: 0,
  lastAt: -Infinity,
}));
/** The clock may be set back. */
const isGoingOn = (now: number): boolean => Math.abs(now - series().lastAt) < PAUSE_MS;

/** Follows the pointer, so that `notePress` knows what it has pressed before. */
export function watchPointer(page: Window): void {
  let press: Press | undefined;
  const begin = ({ target, clientX, clientY, pointerType }: MouseEvent & { pointerType?: string }) => {
    const element = target instanceof Element ? target : null;
    const button = element?.closest('button') ?? element;
    const buttons = shownButtons();
    const isTouch = pointerType === 'touch';
    // A finger has no pointer that shows a button beforehand: it means the picture below.
    const control = isTouch && button && !buttons.has(button) ? null : button;
    // The last press stays decided on when it was, also if its order is still waiting for the price.
    if (control !== series().control) series().control = undefined;
    press = { control, clientX, clientY, rest: isTouch ? TOUCH_REST : REST, buttons, doneAt: Infinity };
  };
  /** A drag ends elsewhere than it began. */
  const end = ({ clientX, clientY }: MouseEvent) => {
    if (!press) return;
    const ended = Object.assign(press, { clientX, clientY, doneAt: Infinity });
    earlier = [...earlier.filter((each) => each !== ended && isNear(each, ended)), ended];
    requestAnimationFrame(() =>
      setTimeout(() => {
        ended.doneAt = performance.now();
      }),
    );
  };
  const listeners: { [Name in keyof WindowEventMap]?: (event: WindowEventMap[Name]) => void } = {
    pointerdown: begin,
    pointerup: end,
    // A finger's click follows only this one.
    mouseup: end,
    drop(event) {
      begin(event);
      end(event);
    },
    pointermove(event) {
      if (earlier.length > 0) earlier = earlier.filter((each) => isNear(each, event));
    },
  };
  for (const [name, listener] of Object.entries(listeners))
    page.addEventListener(name, listener as EventListener, true);
  // Who scrolls a button under the pointer aims at it. A board that zooms instead moves its tools by itself.
  page.addEventListener('wheel', ({ defaultPrevented }) => {
    if (!defaultPrevented) earlier = [];
  });
}

/**
 * Whether the resting pointer has just pressed something else there. A button that has come there since then was never
 * aimed at. One that was there before may well be, as after a choice in a list that covered it, unless this is the
 * second click of a double click. The keyboard and screen readers press without a pointer, and `detail` is 0.
 */
export function isStray(event: ReactMouseEvent): boolean {
  const { detail, currentTarget: button, timeStamp } = event;
  return (
    detail > 0 &&
    earlier.some(
      (press) =>
        press.control !== button &&
        isNear(press, event) &&
        timeStamp - press.doneAt < (isIn(press.buttons.get(button), event) ? DOUBLE_CLICK_MS : PAUSE_MS),
    )
  );
}

const IGNORED = '为防误扣点未执行，请稍后再点';

/**
 * Call for every click on a button that costs points, also while it is busy or disabled, before the button sees it: a
 * press that wasn't aimed at it ends here.
 */
export function notePress(event?: ReactMouseEvent): void {
  const now = surroundings.now();
  const control = event?.currentTarget;
  const beganAt = isGoingOn(now) && series().control === control ? series().beganAt : now;
  Object.assign(series(), { control, beganAt, lastAt: now });
  if (!event || event.currentTarget.ariaDisabled === 'true' || !isStray(event)) return;
  event.stopPropagation();
  event.preventDefault();
  event.currentTarget.dispatchEvent(new CustomEvent('tip', { bubbles: true, detail: IGNORED }));
}

/** Nobody decides within this time to pay for a picture once more: such a press was aimed at the button before. */
const REACTION_MS = 2_000;

/** Whether something has happened since the user decided on the present press, at the first of those clicks. */
export function isAfterPress(time = 0): boolean {
  const now = surroundings.now();
  const decidedAt = isGoingOn(now) ? series().beganAt : now;
  return time <= now && decidedAt - time < REACTION_MS;
}
