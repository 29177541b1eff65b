import { type ReactNode, useEffect, useRef } from 'react';
import styles from './ListEnd.module.css';
import { useHandler } from './useHandler';

function scrollerOf({ parentElement: parent }: Element): Element | null {
  const isScroller = !parent || /auto|scroll/.test(getComputedStyle(parent).overflowY);
  return isScroller ? parent : scrollerOf(parent);
}

/** The end of a scrolling list. Reports when it comes within 80 px of the visible part. */
export function ListEnd({ onReach, children }: { onReach: () => void; children?: ReactNode }) {
  const ref = useRef<HTMLParagraphElement>(null);
  const reach = useHandler(onReach);
  useEffect(() => {
    const marker = ref.current;
    if (!marker) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && reach(),
      { root: scrollerOf(marker), rootMargin: '80px' },
    );
    observer.observe(marker);
    return () => observer.disconnect();
  }, [reach]);
  return (
    <p ref={ref} className={styles.end}>
      {children}
    </p>
  );
}
