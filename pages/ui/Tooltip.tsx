import { cloneElement, type ReactElement, type ReactNode } from 'react';
import { TooltipLayer } from './TooltipLayer';

export type TooltipSide = 'top' | 'right' | 'bottom' | 'left';

interface TooltipProps {
  /** Empty shows no tooltip. The child is not remounted when this changes. */
  text?: string;
  side?: TooltipSide;
  /** An element, or a component that passes unknown props on to one. */
  children: ReactElement<{ 'aria-label'?: string }>;
}

/**
 * A short text shown on hover and keyboard focus. It only sets attributes on the child; the group renders one shared
 * tooltip, so hundreds of buttons cost nothing.
 */
export function Tooltip({ text, side = 'top', children }: TooltipProps) {
  if (!text) return children;
  return cloneElement(children, {
    'data-tip': text,
    'data-tip-side': side,
    // Avoids announcing the name twice.
    ...(text !== children.props['aria-label'] && { 'aria-description': text }),
  } as object);
}

/** Renders the shared tooltip. Wrap the whole page in one. */
export function TooltipGroup({ children }: { children: ReactNode }) {
  return (
    <>
      {children}
      <TooltipLayer />
    </>
  );
}
