import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { placeTip } from './placeTip';
import styles from './TooltipLayer.module.css';
import { watchTips } from './watchTips';

const NO_TIP = { target: null };

/** The shared tooltip, above dialogs and menus, in the theme of its target. */
export function TooltipLayer() {
  const bubble = useRef<HTMLDivElement>(null);
  const [{ target, text }, setTip] = useState<{ target: HTMLElement | null; text?: string }>(NO_TIP);
  useEffect(() => watchTips((target, text) => setTip({ target, text })), []);
  useLayoutEffect(() => {
    const element = bubble.current;
    if (!element || !target) return;
    element.showPopover();
    placeTip(element, target);
    // Hides a text that no longer applies.
    const observer = new MutationObserver(() => setTip(NO_TIP));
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
      // The target's name or description has the text for screen readers.
      aria-hidden
      className={styles.tip}
      data-theme={target?.closest<HTMLElement>('[data-theme]')?.dataset.theme ?? 'light'}
    >
      {text ?? target?.dataset.tip}
    </div>
  );
}
