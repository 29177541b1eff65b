const longestText = 4_000;
const hidden = '<redacted>';

/** Names of fields that let somebody act as the user; `code` is the one sent to the phone. */
const secretNames = '[\\w-]*(?:password|secret|token)|code';
const secretName = new RegExp(`^(?:${secretNames})$`, 'i');

export const isSecretField = (name: string): boolean => secretName.test(name);

const plainRules: readonly (readonly [RegExp, string])[] = [
  [/Bearer\s+[\w.~+/=-]+/gi, `Bearer ${hidden}`],
  [/at_[\w.-]+/g, `at_${hidden}`],
  [/ck_[\w.-]+/g, `ck_${hidden}`],
  [/https?:\/\/[^\s"'<>\\]+/g, '<url>'],
];

/** What the diagnostic log and failure texts may hold: no login, no address, nothing that the user wrote. */
export function maskText(text: string): string {
  let masked = text;
  for (const [pattern, replacement] of plainRules) masked = masked.replace(pattern, replacement);
  masked = hideFields(masked, 'prompt');
  masked = hideFields(masked, 'prompt_text|user_requirements|userRequirements|description', 'text');
  masked = hideFields(masked, secretNames);
  return masked.slice(0, longestText);
}

/**
 * Hides the text values of fields in JSON, also in JSON that stands as a text inside other JSON: there each
 * quote carries backslashes, the more the deeper it stands.
 */
function hideFields(text: string, names: string, shownName?: string): string {
  const start = new RegExp(`(?<!\\\\)(\\\\*)"(${names})\\1"\\s*:\\s*\\1"`, 'gi');
  let masked = '';
  let done = 0;
  for (let found = start.exec(text); found; found = start.exec(text)) {
    const [, slashes = '', name = ''] = found;
    const quote = `${slashes}"`;
    const shown = shownName ?? name.toLowerCase();
    masked += `${text.slice(done, found.index)}${quote}${shown}${quote}:${quote}${hidden}${quote}`;
    done = endOfValue(text, start.lastIndex, slashes.length);
    start.lastIndex = done;
  }
  return masked + text.slice(done);
}

/**
 * Where the value ends whose quotes carry `slashes` backslashes. Inside it every quote carries more, and every
 * backslash stands doubled at each depth, so the remainder tells the closing quote from the others.
 */
function endOfValue(text: string, from: number, slashes: number): number {
  const quotes = /\\*"/g;
  quotes.lastIndex = from;
  for (let quote = quotes.exec(text); quote; quote = quotes.exec(text)) {
    if ((quote[0].length - 1) % (2 * (slashes + 1)) === slashes) return quotes.lastIndex;
  }
  return text.length;
}
