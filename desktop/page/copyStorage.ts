import type { PageSetup } from '../calls/messages';
import type { Line } from './openHostChannel';

/**
 * Copies the page's own storage writes to the shell, in their order, because the browser keeps them in memory
 * for seconds. Only the methods are seen: what must survive is written with `setItem`, not as a property.
 */
export function copyStorage({ storedKeys }: PageSetup, line: Line): void {
  const prototype = Storage.prototype;
  const { setItem, removeItem, clear } = prototype;
  const own = localStorage;
  const isKept = (key: string) => storedKeys.some((beginning) => key.startsWith(beginning));
  const copy = (key: string, value: string | null) => {
    if (isKept(key)) line.tell({ kind: 'stored', key, value });
  };

  prototype.setItem = function (this: Storage, key, value) {
    setItem.call(this, key, value);
    if (this === own) copy(String(key), String(value));
  };
  prototype.removeItem = function (this: Storage, key) {
    removeItem.call(this, key);
    if (this === own) copy(String(key), null);
  };
  prototype.clear = function (this: Storage) {
    const keys = Object.keys(this);
    clear.call(this);
    if (this === own) for (const key of keys) copy(key, null);
  };
}
