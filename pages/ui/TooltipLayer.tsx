import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { placeTip } from './placeTip';
import styles from './TooltipLayer.module.css';
import { watchTips } from './watchTips';

/** The one bubble. It lies above dialogs and menus, and takes the theme of what it explains. */
export function TooltipLayer() {
  const bubble = useRef<HTMLDivElement>(null);
  const [target, setTarget] = useState<HTMLElement | null>(null);
  useEffect(() => watchTips(setTarget), []);
  useLayoutEffect(() => {
    const element = bubble.current;
    if (!element || !target) return;
    element.showPopover();
    placeTip(element, target);
    // A reason that no longer holds isn't left standing.
    const observer = new MutationObserver(() => setTarget(null));
    observer.observe(target, { attributeFilter: ['data-tip'] });
    return () => {
      observer.disconnect();
      element.hidePopover();
    };
  }, [target]);
  return (
    <div
      ref={bubble}
      popover="manual"
      // Screen readers have the text from the target's name or description.
      aria-hidden
      className={styles.tip}
      data-theme={target?.closest<HTMLElement>('[data-theme]')?.dataset.theme ?? 'light'}
    >
      {target?.dataset.tip}
    </div>
  );
}
