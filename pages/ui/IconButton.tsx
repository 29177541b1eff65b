import { Button, type ButtonProps } from './Button';

interface IconButtonProps extends Omit<ButtonProps, 'children' | 'busyText' | 'wide' | 'tooltip'> {
  icon: NonNullable<ButtonProps['icon']>;
  /** The accessible name, also shown as tooltip. */
  label: string;
}

export function IconButton({ label, look = 'quiet', ...rest }: IconButtonProps) {
  return <Button {...rest} look={look} aria-label={label} tooltip={label} />;
}
