export type CopyOutcome = 'copied' | 'empty' | 'failed';

/** Copies a text to the clipboard. A blank text is not copied. Callers word the outcome. */
export async function copyText(text: string): Promise<CopyOutcome> {
  if (!text.trim()) return 'empty';
  try {
    await navigator.clipboard.writeText(text);
    return 'copied';
  } catch {
    return copyBySelection(text) ? 'copied' : 'failed';
  }
}

/** The fallback when the clipboard permission is denied. */
function copyBySelection(text: string): boolean {
  const focused = document.activeElement;
  const field = Object.assign(document.createElement('textarea'), { value: text, readOnly: true });
  field.style.cssText = 'position: fixed; left: -9999px';
  // A modal dialog takes the focus back from elements outside it.
  (focused?.closest('[role=dialog]') ?? document.body).append(field);
  try {
    field.select();
    return document.execCommand('copy');
  } catch {
    return false;
  } finally {
    field.remove();
    if (focused instanceof HTMLElement) focused.focus();
  }
}
