import { Toolbar as Radix } from 'radix-ui';
import type { ComponentProps, ReactElement } from 'react';

/** Many buttons that are one stop for the Tab key; the arrow keys lead from one to the next. */
export function Toolbar({ label, ...rest }: Omit<ComponentProps<'div'>, 'dir'> & { label: string }) {
  return <Radix.Root {...rest} aria-label={label} />;
}

/** Around each button of a toolbar, wherever it stands in it. */
export function ToolbarItem({ children }: { children: ReactElement }) {
  return <Radix.Button asChild>{children}</Radix.Button>;
}
