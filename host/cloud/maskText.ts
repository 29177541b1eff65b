import { SECRET_SHAPES } from '../../contracts/values/secretShapes';
import { isSecretField, isUserTextField } from './privateFields';

// Every pattern here must take linear time: replies are outside input, and the host has one thread.

const longestText = 4_000;
const hidden = '<redacted>';

const plainRules: readonly (readonly [RegExp, string])[] = [
  ...SECRET_SHAPES,
  [/(?:https?(?::\/\/|%3A%2F%2F)|data:\w{1,20}\/)[^\s"'<>\\]+/gi, '<url>'],
  // The signed part of a relative address.
  [/([?&][\w-]{0,30}(?:sig|token|key|credential)[\w-]{0,30}=)[^\s"'<>\\&]+/gi, `$1${hidden}`],
];

/** These are logged under the name `text`. */
const renamedFields = /^(?:prompt_text|user_requirements|userRequirements|description)$/i;

/**
 * What the diagnostic log and failure texts may hold: no login, no address, nothing that the user wrote. `echoes`
 * are private values of the request, which a reply can repeat under any name.
 */
export function maskText(text: string, echoes: readonly string[] = []): string {
  let masked = hideFields(withoutOptionalEscapes(text));
  for (const echo of echoes.flatMap(escapedForms)) masked = masked.replaceAll(echo, hidden);
  for (const [pattern, replacement] of plainRules) masked = masked.replace(pattern, replacement);
  return masked.slice(0, longestText);
}

/** JSON may escape "/" and any letter, at any depth. Unescaped, addresses and names have a single spelling. */
function withoutOptionalEscapes(text: string): string {
  return text.replace(/\\+(?:(\/)|u([0-9a-f]{4}))?/gi, (sequence, slash?: string, hex?: string) => {
    const character = slash ?? (hex && String.fromCharCode(Number.parseInt(hex, 16)));
    return character && character >= ' ' && !'"\\'.includes(character) ? character : sequence;
  });
}

/** The value as it stands in plain text, in JSON, and in JSON inside JSON; the longest first. */
function escapedForms(value: string): string[] {
  const escaped = (text: string) => JSON.stringify(text).slice(1, -1);
  return [...new Set([escaped(escaped(value)), escaped(value), value].map(withoutOptionalEscapes))];
}

/**
 * Hides the values of private fields in JSON, also in JSON that stands as a text inside other JSON: there each
 * quote carries backslashes, the more the deeper it stands.
 */
function hideFields(text: string): string {
  const field = /(?<!\\)(\\*)"([\w-]{1,80})\1"\s*:\s*/g;
  let masked = '';
  let done = 0;
  for (let found = field.exec(text); found; found = field.exec(text)) {
    const [, slashes = '', name = ''] = found;
    if (!isSecretField(name) && !isUserTextField(name)) continue;
    const quote = `${slashes}"`;
    const start = field.lastIndex;
    const isCompound = [quote, '[', '{'].some((opening) => text.startsWith(opening, start));
    // A numeric `code` is a status, and a number under a text's name is a length or a count.
    const hasSecretDigits = isSecretField(name) && name.toLowerCase() !== 'code';
    const end = isCompound
      ? endOfValue(text, start, slashes.length)
      : hasSecretDigits
        ? endOfDigits(text, start)
        : start;
    if (end === start) continue;
    const shown = renamedFields.test(name) ? 'text' : name.toLowerCase();
    masked += `${text.slice(done, found.index)}${quote}${shown}${quote}:${quote}${hidden}${quote}`;
    done = end;
    field.lastIndex = end;
  }
  return masked + text.slice(done);
}

function endOfDigits(text: string, start: number): number {
  const digits = /\d*/y;
  digits.lastIndex = start;
  digits.test(text);
  return digits.lastIndex;
}

/**
 * Where the text, list or record ends whose quotes carry `slashes` backslashes. Inside a text every quote carries
 * more, and every backslash stands doubled at each depth, so the remainder tells a closing quote from the others.
 */
function endOfValue(text: string, start: number, slashes: number): number {
  let depth = 0;
  let run = 0;
  let isInText = false;
  for (let index = start; index < text.length; index++) {
    const character = text.charAt(index);
    const isOwnQuote = character === '"' && run % (2 * (slashes + 1)) === slashes;
    run = character === '\\' ? run + 1 : 0;
    if (isOwnQuote) isInText = !isInText;
    else if (isInText) continue;
    else if ('[{'.includes(character)) depth += 1;
    else if (']}'.includes(character)) depth -= 1;
    else continue;
    if (!isInText && depth === 0) return index + 1;
  }
  return text.length;
}
