import { cloneElement, type ReactElement, type ReactNode } from 'react';
import { TooltipLayer } from './TooltipLayer';

export type TooltipSide = 'top' | 'right' | 'bottom' | 'left';

interface TooltipProps {
  /** Nothing is shown while it is empty; the child stays the same element either way. */
  text?: string;
  side?: TooltipSide;
  /** An element, or a component that hands unknown props on to one. */
  children: ReactElement<{ 'aria-label'?: string }>;
}

/**
 * A short text for the pointer and for keyboard focus. It only marks the child, so that hundreds of buttons cost
 * nothing; the one bubble that shows the text belongs to the group around them.
 */
export function Tooltip({ text, side = 'top', children }: TooltipProps) {
  if (!text) return children;
  return cloneElement(children, {
    'data-tip': text,
    'data-tip-side': side,
    // A name is not said twice.
    ...(text !== children.props['aria-label'] && { 'aria-description': text }),
  } as object);
}

/** The client has one around everything. */
export function TooltipGroup({ children }: { children: ReactNode }) {
  return (
    <>
      {children}
      <TooltipLayer />
    </>
  );
}
