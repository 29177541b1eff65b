const DISTANCE = 8;
const EDGE = 8;

const opposite = { top: 'bottom', bottom: 'top', left: 'right', right: 'left' } as const;

/** Places the tooltip beside its target, on the opposite side if there is no room, with the arrow at the centre. */
export function placeTip(bubble: HTMLElement, target: HTMLElement): void {
  const at = target.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = bubble;
  const room = {
    top: at.top - height,
    bottom: innerHeight - at.bottom - height,
    left: at.left - width,
    right: innerWidth - at.right - width,
  };
  const wished = (target.dataset.tipSide ?? 'top') as keyof typeof opposite;
  const side =
    room[wished] >= DISTANCE + EDGE || room[opposite[wished]] < room[wished] ? wished : opposite[wished];

  const middle = { x: (at.left + at.right) / 2, y: (at.top + at.bottom) / 2 };
  const within = (start: number, size: number, whole: number) =>
    Math.max(EDGE, Math.min(start, whole - size - EDGE));
  const upright = side === 'top' || side === 'bottom';
  const left = upright
    ? within(middle.x - width / 2, width, innerWidth)
    : side === 'left'
      ? at.left - DISTANCE - width
      : at.right + DISTANCE;
  const top = upright
    ? side === 'top'
      ? at.top - DISTANCE - height
      : at.bottom + DISTANCE
    : within(middle.y - height / 2, height, innerHeight);

  bubble.dataset.side = side;
  bubble.style.translate = `${Math.round(left)}px ${Math.round(top)}px`;
  bubble.style.setProperty('--tail', `${upright ? middle.x - left : middle.y - top}px`);
}
