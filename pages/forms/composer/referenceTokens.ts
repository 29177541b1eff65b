import type { ComposerImageRef } from './ComposerImageRef';
import { caretAfterChange } from './editorText';

/** How a prompt names a picture. */
export const referenceToken = (label: string): string => `[参考图:${label}]`;

/** Written by hand or by a template; understood, never inserted. */
export const bareReferenceToken = (label: string): string => `[${label}]`;

type NamedImage = Pick<ComposerImageRef, 'label' | 'insertedToken'>;

export const tokenOf = ({ insertedToken, label }: NamedImage): string =>
  insertedToken || referenceToken(label);

/** Every token that refers to this picture in a prompt. */
export function referenceTokensOf({ insertedToken, label }: NamedImage): string[] {
  const tokens = [insertedToken, label && referenceToken(label), label && bareReferenceToken(label)];
  return [...new Set(tokens.filter(Boolean))];
}

/** A token that ends in a number doesn't match a longer one: "@图片1" is not part of "@图片12". */
const patternOf = (text: string): string =>
  text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&') + (/\d$/.test(text) ? '(?!\\d)' : '');

/** Finds any of the texts; where two begin at one place, the one named first. */
const anyOf = (texts: Iterable<string>): RegExp => new RegExp(Array.from(texts, patternOf).join('|'), 'g');

export type PromptSegment = { text: string } | { image: ComposerImageRef; token: string };

/** Cuts a prompt into texts and pictures. What names no picture of the list stays text. */
export function splitPromptSegments(text: string, references: readonly ComposerImageRef[]): PromptSegment[] {
  const images = new Map<string, ComposerImageRef>();
  for (const image of references) {
    for (const token of referenceTokensOf(image)) if (!images.has(token)) images.set(token, image);
  }
  const segments: PromptSegment[] = [];
  let rest = 0;
  for (const { 0: token, index } of images.size > 0 ? text.matchAll(anyOf(images.keys())) : []) {
    const image = images.get(token);
    if (!image) continue;
    if (index > rest) segments.push({ text: text.slice(rest, index) });
    segments.push({ image, token });
    rest = index + token.length;
  }
  segments.push({ text: text.slice(rest) });
  return segments;
}

/** The prompt names a picture that isn't there, such as one from before the last sign-in. */
export const lacksReferences = (prompt: string, references: readonly ComposerImageRef[]): boolean =>
  splitPromptSegments(prompt, references).some(
    (segment) => 'text' in segment && /\[参考图:[^\]]+\]/.test(segment.text),
  );

/**
 * The prompt after pictures were removed, added or moved: it still names the same pictures, by their new labels,
 * and no longer names those that have gone.
 */
export function renumberReferenceTokens(
  prompt: string,
  before: readonly (NamedImage & { id: string })[],
  after: readonly (NamedImage & { id: string })[],
): string {
  const renamed = new Map<string, string>();
  for (const old of before) {
    const now = after.find(({ id }) => id === old.id);
    if (!now) {
      for (const token of referenceTokensOf(old)) renamed.set(token, '');
      continue;
    }
    for (const [token, next] of [
      [tokenOf(old), tokenOf(now)],
      [referenceToken(old.label), referenceToken(now.label)],
      [bareReferenceToken(old.label), bareReferenceToken(now.label)],
    ] as const) {
      if (token !== next) renamed.set(token, next);
    }
  }
  if (renamed.size === 0) return prompt;
  // In one pass, so that a token that has just been rewritten is not taken for another picture's old one.
  const longestFirst = [...renamed.keys()].sort((one, other) => other.length - one.length);
  return prompt.replace(anyOf(longestFirst), (token) => renamed.get(token) ?? token);
}

/** The caret offset after a prompt has changed together with its pictures. It keeps its place among the names that came. */
export function caretAfterRenaming(
  text: string,
  next: string,
  caret: number,
  before: readonly ComposerImageRef[],
  after: readonly ComposerImageRef[],
): number {
  const rename = (part: string) => renumberReferenceTokens(part, before, after);
  const added = after.filter(({ id }) => !before.some((old) => old.id === id));
  const names = anyOf(added.flatMap(referenceTokensOf));
  let place = caretAfterChange(rename(text), next.replace(names, ''), rename(text.slice(0, caret)).length);
  for (const { 0: token, index } of next.matchAll(names)) if (index <= place) place += token.length;
  return place;
}
