import { useEffect } from 'react';
import { useHandler } from '../../ui/useHandler';

/** Takes keys before anything below the editor sees them. Fields keep all keys; grips and choices keep the arrows. */
export function useWindowKeys(commands: Record<string, (() => void) | undefined>): void {
  const onKeyDown = useHandler((event: KeyboardEvent) => {
    const command = commands[event.key.toLowerCase()];
    const keepers = event.key.startsWith('Arrow') ? ', [data-draggable], [role="radio"]' : '';
    const isKept =
      event.target instanceof Element && event.target.matches(`input, textarea, [contenteditable]${keepers}`);
    if (!command || isKept || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    event.stopPropagation();
    command();
  });
  useEffect(() => {
    window.addEventListener('keydown', onKeyDown, true);
    return () => window.removeEventListener('keydown', onKeyDown, true);
  }, [onKeyDown]);
}
