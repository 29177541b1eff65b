const DELAY_MS = 450;
/** Within this time after one tooltip, the next one opens without a delay. */
const STILL_READING_MS = 300;

const tipOf = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>('[data-tip]') : null;

declare global {
  interface DocumentEventMap {
    /** Sent from a control that has something to say at once. */
    tip: CustomEvent<string>;
  }
}

/**
 * Reports the element whose tooltip should be shown, until the returned function is called. A text replaces that of the
 * element.
 */
export function watchTips(show: (target: HTMLElement | null, text?: string) => void): () => void {
  let shown: HTMLElement | null = null;
  let under: HTMLElement | null = null;
  let hiddenAt = Number.NEGATIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const change = (target: HTMLElement | null, text?: string) => {
    clearTimeout(timer);
    if (shown && !target) hiddenAt = performance.now();
    if (shown !== target || text) show(target, text);
    shown = target;
  };
  const hide = () => change(null);

  const listeners: { [Name in keyof DocumentEventMap]?: (event: DocumentEventMap[Name]) => void } = {
    pointerover({ target, pointerType }) {
      const next = tipOf(target);
      if (next === under || pointerType === 'touch') return;
      const reading = shown !== null || performance.now() - hiddenAt < STILL_READING_MS;
      under = next;
      hide();
      // The text can go meanwhile, as when a button is enabled.
      if (next) timer = setTimeout(() => next.dataset.tip && change(next), reading ? 0 : DELAY_MS);
    },
    pointerout({ relatedTarget }) {
      // The pointer left the window.
      if (relatedTarget) return;
      under = null;
      hide();
    },
    focusin({ target }) {
      if (target instanceof Element && target.matches(':focus-visible')) change(tipOf(target));
    },
    pointerdown({ target }) {
      // A press on a disabled control shows the reason at once. Any other press hides the tooltip.
      const tip = tipOf(target);
      change(tip?.getAttribute('aria-disabled') === 'true' ? tip : null);
    },
    tip({ target, detail }) {
      if (!(target instanceof HTMLElement)) return;
      under = target;
      change(target, detail);
    },
    // A key that is held has opened it.
    keydown: ({ repeat }) => repeat || hide(),
    scroll: hide,
  };
  const entries = Object.entries(listeners) as [string, EventListener][];
  for (const [name, listener] of entries) document.addEventListener(name, listener, true);
  return () => {
    clearTimeout(timer);
    for (const [name, listener] of entries) document.removeEventListener(name, listener, true);
  };
}
