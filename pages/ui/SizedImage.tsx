import { type ComponentProps, useLayoutEffect, useRef } from 'react';

/**
 * An image that chooses among the files of its `srcSet`. It gets them once it is in the page: React also makes elements
 * that it never inserts, as when newer data overtakes a page that is being rendered, and the browser would keep such an
 * image, and all that is around it, for as long as the document lives.
 */
export function SizedImage({ src, srcSet, sizes, alt, ...others }: ComponentProps<'img'>) {
  const ref = useRef<HTMLImageElement>(null);
  useLayoutEffect(() => {
    const image = ref.current;
    // The address is last, so that none but the chosen file is loaded.
    for (const [name, value] of Object.entries({ sizes, srcset: srcSet, src })) {
      if (value === undefined) image?.removeAttribute(name);
      else if (image?.getAttribute(name) !== value) image?.setAttribute(name, value);
    }
  }, [src, srcSet, sizes]);
  useLayoutEffect(() => {
    const image = ref.current;
    return () => {
      // The browser would also keep one that is removed with automatic sizes.
      if (image?.sizes === 'auto') image.sizes = '1px';
    };
  }, []);
  return <img ref={ref} alt={alt} {...others} />;
}
