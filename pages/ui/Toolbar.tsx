import { Toolbar as Radix } from 'radix-ui';
import type { ComponentProps, ReactElement } from 'react';

/** A group of buttons with one tab stop. The arrow keys move between them. */
export function Toolbar({ label, ...rest }: Omit<ComponentProps<'div'>, 'dir'> & { label: string }) {
  return <Radix.Root {...rest} aria-label={label} />;
}

/** Wraps each button of a toolbar, at any depth. */
export function ToolbarItem({ children }: { children: ReactElement }) {
  return <Radix.Button asChild>{children}</Radix.Button>;
}
