export type CopyOutcome = 'copied' | 'empty' | 'failed';

/** Puts a text on the clipboard. Callers word the outcome; a text of blanks is not copied. */
export async function copyText(text: string): Promise<CopyOutcome> {
  if (!text.trim()) return 'empty';
  try {
    await navigator.clipboard.writeText(text);
    return 'copied';
  } catch {
    return 'failed';
  }
}
