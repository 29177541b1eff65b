export type CopyOutcome = 'copied' | 'empty' | 'failed';

/** Puts a text on the clipboard. Callers word the outcome; a text of blanks is not copied. */
export async function copyText(text: string): Promise<CopyOutcome> {
  if (!text.trim()) return 'empty';
  try {
    await navigator.clipboard.writeText(text);
    return 'copied';
  } catch {
    return copyBySelection(text) ? 'copied' : 'failed';
  }
}

/** The copy command still works where the clipboard's permission is refused. */
function copyBySelection(text: string): boolean {
  const focused = document.activeElement;
  const field = Object.assign(document.createElement('textarea'), { value: text, readOnly: true });
  field.style.cssText = 'position: fixed; left: -9999px';
  // A modal dialog takes the focus back from anything outside it.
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
