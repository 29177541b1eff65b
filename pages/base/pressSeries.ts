import type { MouseEvent as ReactMouseEvent, UIEvent as ReactUIEvent } from 'react';
import { announce } from './announce';
import { pageWide, surroundings } from './surroundings';

/** An impatient user clicks again after less than this. */
const PAUSE_MS = 3_000;
const DOUBLE_CLICK_MS = 500;
/** Nobody sees a card at its new place and presses a button of it within this time. */
const AIM_MS = 400;
/** A hand that clicks on without aiming moves the pointer by fewer pixels than this. */
const REST = 8;
/** A finger that taps twice leaves the screen in between. */
const TOUCH_REST = 24;

type Place = Pick<MouseEvent, 'screenX' | 'screenY' | 'clientX' | 'clientY'>;

/** On the screen: the window can move or grow under a resting pointer. */
const isNear = ({ place, rest }: Press, { screenX, screenY }: Place): boolean =>
  Math.hypot(place.screenX - screenX, place.screenY - screenY) < rest;

interface Press {
  place: Place;
  control: Element | null;
  rest: number;
  /** The buttons that were there when it began, whether or not a menu or a dialog covered them. */
  buttons: ReadonlyMap<EventTarget, DOMRect>;
  /** When the page had shown what came of it, on the clock of `event.timeStamp`. */
  doneAt: number;
}

/** How often the user has gone on to something else: with a key, the pointer, or the wheel that zooms a board. */
let moveCount = 0;

/**
 * Call where the user asks for something that arrives later. Answers whether he has only waited since: who has gone on
 * keeps his selection, his focus and his view.
 */
export function beginWait(): () => boolean {
  const asked = moveCount;
  return () => moveCount === asked;
}

/** What was pressed or dropped where the pointer still rests. */
let earlier: readonly Press[] = [];

/** What the present press went through, or the first one of a double click that it goes on with. */
let firstPath: readonly EventTarget[] = [];
/** When that one began. */
let firstAt = 0;

/**
 * Whether the present press goes on with a double click that began on a button outside this area. It was meant for that
 * button, which the first click has removed or moved.
 */
export const isMeantForGoneButton = (area: Element): boolean =>
  !firstPath.includes(area) &&
  firstPath.some((each) => each instanceof Element && each.matches('button, select, [role=menuitem]'));

/** Whether the button was at the place of this event when the earlier press began. */
function wasThere({ place, buttons }: Press, event: ReactMouseEvent): boolean {
  const box = buttons.get(event.currentTarget);
  const x = place.clientX + event.screenX - place.screenX;
  const y = place.clientY + event.screenY - place.screenY;
  return box !== undefined && x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
}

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
  const begin = (event: MouseEvent & { pointerType?: string }) => {
    if (!earlier.some((each) => isNear(each, event) && event.timeStamp - each.doneAt < DOUBLE_CLICK_MS)) {
      moveCount += 1;
      firstPath = event.composedPath();
      firstAt = event.timeStamp;
    }
    const { target, pointerType } = event;
    const element = target instanceof Element ? target : null;
    const button = element?.closest('button') ?? element;
    const buttons = shownButtons();
    const isTouch = pointerType === 'touch';
    // A finger has no pointer that shows a button beforehand: it means the picture below.
    const control = isTouch && button && !buttons.has(button) ? null : button;
    // The last press stays decided on when it was, also if its order is still waiting for the price.
    if (control !== series().control) series().control = undefined;
    press = { place: event, control, rest: isTouch ? TOUCH_REST : REST, buttons, doneAt: Infinity };
  };
  /** A drag ends elsewhere than it began. */
  const end = (event: MouseEvent) => {
    if (!press) return;
    const ended = Object.assign(press, { place: event, doneAt: Infinity });
    earlier = [...earlier.filter((each) => each !== ended && isNear(each, event)), ended];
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
    if (defaultPrevented) moveCount += 1;
    else earlier = [];
  });
}

/** What Enter or the space bar has pressed, if that was the last key. */
let keyPress: { control: EventTarget | null; at: number } | undefined;
/** When such a press has moved the focus to where it is now. */
let focusMovedAt = -Infinity;

/** Follows keys and focus, so that `isStrayKey` knows how the focus has come to a control. */
export function watchKeys(page: Window): void {
  const forget = () => {
    keyPress = undefined;
    focusMovedAt = -Infinity;
  };
  const noteKey = (event: KeyboardEvent) => {
    const { key, target, repeat } = event;
    // The key that has asked may be held a little, and Shift or Alt alone changes the input method or the window.
    if (!repeat && !event.getModifierState(key)) moveCount += 1;
    if (key === 'Enter' || key === ' ') keyPress = { control: target, at: performance.now() };
    else forget();
  };
  const noteFocus = ({ target }: FocusEvent) => {
    const now = performance.now();
    const isMoved = keyPress && keyPress.control !== target && now - keyPress.at < PAUSE_MS;
    focusMovedAt = isMoved ? now : -Infinity;
  };
  page.addEventListener('keydown', noteKey, true);
  page.addEventListener('focusin', noteFocus, true);
  page.addEventListener('pointerdown', forget, true);
}

/**
 * Whether a key has pressed this control just after its press on another one has moved the focus here, as when a notice
 * closes. Whoever moves the focus with a key aims, and screen readers press without keys.
 */
export const isStrayKey = ({ detail, currentTarget, timeStamp }: ReactUIEvent): boolean =>
  detail === 0 && keyPress?.control === currentTarget && timeStamp - focusMovedAt < PAUSE_MS;

/** Whether the button's card had just come to its place, as when a picture is finished, when the user began to click. */
function isOnMovedCard(button: Element): boolean {
  const card = button.closest<HTMLElement>('[data-moved-at]');
  return card !== null && firstAt - Number(card.dataset.movedAt) < AIM_MS;
}

/**
 * Whether the resting pointer has just pressed something else there, or the button has just moved there with its card. A
 * button that has come there since then was never aimed at. One that was there before may well be, as after a choice in a
 * list that covered it, unless this is the second click of a double click. Keys and screen readers press without a
 * pointer, and `detail` is 0.
 */
export function isStray(event: ReactMouseEvent): boolean {
  const { detail, currentTarget: button, timeStamp } = event;
  if (detail === 0) return false;
  return (
    isOnMovedCard(button) ||
    earlier.some(
      (press) =>
        press.control !== button &&
        isNear(press, event) &&
        timeStamp - press.doneAt < (wasThere(press, event) ? DOUBLE_CLICK_MS : PAUSE_MS),
    )
  );
}

const IGNORED = '为防误扣点未执行，请稍后再点';

export function tellIgnored(control: Element): void {
  control.dispatchEvent(new CustomEvent('tip', { bubbles: true, detail: IGNORED }));
  announce(IGNORED);
}

/**
 * Call for every click on a button that costs points, also while it is busy or disabled, before the button sees it: a
 * press that wasn't aimed at it ends here.
 */
export function notePress(event?: ReactMouseEvent): void {
  const now = surroundings.now();
  const control = event?.currentTarget;
  const beganAt = isGoingOn(now) && series().control === control ? series().beganAt : now;
  Object.assign(series(), { control, beganAt, lastAt: now });
  if (!event || event.currentTarget.ariaDisabled === 'true' || !(isStray(event) || isStrayKey(event))) return;
  event.stopPropagation();
  event.preventDefault();
  tellIgnored(event.currentTarget);
}

/** Nobody decides within this time to pay for a picture once more: such a press was aimed at the button before. */
const REACTION_MS = 2_000;

/** Whether something has happened since the user decided on the present press, at the first of those clicks. */
export function isAfterPress(time = 0): boolean {
  const now = surroundings.now();
  const decidedAt = isGoingOn(now) ? series().beganAt : now;
  return time <= now && decidedAt - time < REACTION_MS;
}
