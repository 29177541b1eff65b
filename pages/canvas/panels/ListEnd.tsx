import { type ReactNode, useEffect, useRef } from 'react';
import { useHandler } from '../../ui/useHandler';
import styles from './ListEnd.module.css';

/** The last child of a scrolling list. Reports when it comes within 80 px of the visible part. */
export function ListEnd({ onReach, children }: { onReach: () => void; children?: ReactNode }) {
  const ref = useRef<HTMLParagraphElement>(null);
  const reach = useHandler(onReach);
  useEffect(() => {
    const marker = ref.current;
    if (!marker) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && reach(),
      {
        root: marker.parentElement,
        rootMargin: '80px',
      },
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
