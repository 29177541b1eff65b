import { Copy } from 'lucide-react';
import { Button } from './Button';

export function CopyActionButton({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <Button size="small" icon={Copy} onClick={onClick}>
      {label}
    </Button>
  );
}
