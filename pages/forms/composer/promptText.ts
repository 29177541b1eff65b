/** The cap of a prompt, in characters as people count them. The marks of its pictures count too. */
export const PROMPT_MAX_LENGTH = 5000;

/** A character outside the basic plane, such as an emoji, counts once. */
export function countCodePoints(text: string): number {
  let count = text.length;
  for (let at = 0; at < text.length - 1; at += 1) {
    if (isPair(text, at)) {
      count -= 1;
      at += 1;
    }
  }
  return count;
}

export function limitPromptText(text: string): string {
  if (text.length <= PROMPT_MAX_LENGTH) return text;
  let end = 0;
  for (let count = 0; count < PROMPT_MAX_LENGTH && end < text.length; count += 1) {
    end += isPair(text, end) ? 2 : 1;
  }
  return text.slice(0, end);
}

const isPair = (text: string, at: number): boolean => (text.codePointAt(at) ?? 0) > 0xffff;

/** Every prompt passes through here before it is kept. */
export const normalizePromptText = (text: string): string =>
  limitPromptText(text.replaceAll('\u00a0', ' ').replace(/\n{4,}/g, '\n\n\n'));

/** Puts a text in place of `start` to `end`, set off by a space on each side that has none. */
export function insertWithSpacing(text: string, insert: string, start: number, end = start): string {
  const from = Math.min(Math.max(start, 0), text.length);
  const before = text.slice(0, from);
  const after = text.slice(Math.min(Math.max(end, from), text.length));
  const spaceBefore = /\S$/.test(before) ? ' ' : '';
  const spaceAfter = /^\S/.test(after) ? ' ' : '';
  return before + spaceBefore + insert + spaceAfter + after;
}
