import type { MouseEvent as ReactMouseEvent } from 'react';
import { pageWide, surroundings } from './surroundings';

/** An impatient user clicks again after less than this. */
const PAUSE_MS = 3_000;
/** A hand that clicks on without aiming moves the pointer by fewer pixels than this. */
export const REST = 8;

const series = pageWide(() => ({ beganAt: 0, lastAt: -Infinity }));

/** The clock may be set back. */
const isRecent = (time: number, now: number): boolean => Math.abs(now - time) < PAUSE_MS;
const isGoingOn = (now: number): boolean => isRecent(series().lastAt, now);

interface Place {
  clientX: number;
  clientY: number;
}
interface EarlierPress extends Place {
  control: Element | null;
  at: number;
}

/** What was pressed or dropped where the pointer still rests. */
const earlier = pageWide<{ presses: readonly EarlierPress[] }>(() => ({ presses: [] }));

const isAt = (place: Place, { clientX, clientY }: Place): boolean =>
  Math.hypot(place.clientX - clientX, place.clientY - clientY) < REST;

/** Follows the pointer, so that `notePress` knows what it has pressed before. */
export function watchPointer(page: Window): void {
  let control: Element | null = null;
  const note = ({ clientX, clientY }: Place) => {
    const at = surroundings.now();
    const recent = earlier().presses.filter((press) => isRecent(press.at, at));
    earlier().presses = [...recent, { control, clientX, clientY, at }];
  };
  const listeners: { [Name in keyof WindowEventMap]?: (event: WindowEventMap[Name]) => void } = {
    pointerdown(event) {
      const target = event.target instanceof Element ? event.target : null;
      control = target?.closest('button') ?? target;
      note(event);
    },
    // A drag ends elsewhere than it began.
    pointerup: note,
    drop(event) {
      control = null;
      note(event);
    },
    pointermove(event) {
      const { presses } = earlier();
      if (presses.length > 0) earlier().presses = presses.filter((press) => isAt(press, event));
    },
  };
  for (const [name, listener] of Object.entries(listeners))
    page.addEventListener(name, listener as EventListener, true);
  // Who scrolls a button under the pointer aims at it. A board that zooms instead moves its tools by itself.
  page.addEventListener('wheel', ({ defaultPrevented }) => {
    if (!defaultPrevented) earlier().presses = [];
  });
}

/**
 * Whether the button has come under a pointer that was pressing something else, as after a new layout. The keyboard
 * and screen readers press without a pointer, and `detail` is 0.
 */
function isStray(event: ReactMouseEvent): boolean {
  const now = surroundings.now();
  return (
    event.detail > 0 &&
    earlier().presses.some(
      (press) => press.control !== event.currentTarget && isRecent(press.at, now) && isAt(press, event),
    )
  );
}

const IGNORED = '为防误扣点未执行，请移动鼠标后再点';

/**
 * Call for every click on a button that costs points, also while it is busy or disabled, before the button sees it: a
 * press that wasn't aimed at it ends here. Returns the time of the first of the clicks that follow each other closely.
 */
export function notePress(event?: ReactMouseEvent): number {
  const now = surroundings.now();
  if (!isGoingOn(now)) series().beganAt = now;
  series().lastAt = now;
  if (event && event.currentTarget.ariaDisabled !== 'true' && isStray(event)) {
    event.stopPropagation();
    event.preventDefault();
    event.currentTarget.dispatchEvent(new CustomEvent('tip', { bubbles: true, detail: IGNORED }));
  }
  return series().beganAt;
}

/** Nobody decides within this time to pay for a picture once more: such a press was aimed at the button before. */
const REACTION_MS = 2_000;

/** Whether something has happened since the user decided on the present press, at the first of those clicks. */
export function isAfterPress(time = 0): boolean {
  const now = surroundings.now();
  const decidedAt = isGoingOn(now) ? series().beganAt : now;
  return time <= now && decidedAt - time < REACTION_MS;
}
