import { useEffect, useMemo, useRef, useState } from 'react';
import { smallCopy } from '../../ui/smallCopy';
import type { ComposerImageRef } from './ComposerImageRef';

function release(addresses: Map<string, string>, images: readonly ComposerImageRef[]): void {
  for (const [id, address] of addresses) {
    if (images.some((image) => image.id === id)) continue;
    URL.revokeObjectURL(address);
    addresses.delete(id);
  }
}

/**
 * The pictures as a prompt shows them: in its chips and its menu, large photos would hold up the window. A photo has no
 * address until it is scaled.
 */
export function useSmallReferences(images: readonly ComposerImageRef[]): readonly ComposerImageRef[] {
  const made = useRef(new Map<string, string>());
  const [copies, setCopies] = useState<ReadonlyMap<string, string>>(new Map());
  // The tiles are seen first, and their effects run before this one.
  useEffect(() => {
    const addresses = made.current;
    for (const { id, file } of images) {
      if (!file || addresses.has(id)) continue;
      addresses.set(id, '');
      void smallCopy(file).then((copy) => {
        // Removed meanwhile.
        if (!addresses.has(id)) return;
        addresses.set(id, URL.createObjectURL(copy));
        setCopies(new Map(addresses));
      });
    }
    release(addresses, images);
  }, [images]);
  useEffect(() => () => release(made.current, []), []);
  return useMemo(
    () => images.map((image) => (image.file ? { ...image, url: copies.get(image.id) ?? '' } : image)),
    [images, copies],
  );
}
