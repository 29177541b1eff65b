import { Copy } from 'lucide-react';
import { Button } from './Button';

/** A small button that copies what its label names. */
export function CopyActionButton({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <Button size="small" icon={Copy} onClick={onClick}>
      {label}
    </Button>
  );
}
