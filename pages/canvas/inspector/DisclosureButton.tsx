import { ChevronDown } from 'lucide-react';
import { Button, type ButtonProps } from '../../ui/Button';

/** The trigger of a pop-up or menu. */
export function DisclosureButton({ children, ...button }: ButtonProps) {
  return (
    <Button size="small" {...button}>
      {children}
      <ChevronDown size={12} aria-hidden />
    </Button>
  );
}
