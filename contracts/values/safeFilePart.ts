const longestName = 80;

// File names can't hold control characters either.
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const forbidden = /[<>:"/\\|?*\u0000-\u001f]/g;

/** A text as one part of a path: never two parts, never the folder itself or the one above it. */
export function safeFilePart(text: string | null | undefined): string {
  const part = (text || 'result').replace(forbidden, '_');
  return withoutBareDots(cut(part));
}

/** The same for names that users give to folders: blanks at the ends go too. */
export function safeFolderName(name: string | null | undefined, fallback = '未命名'): string {
  const part = (name || fallback).replace(forbidden, '_').trim();
  return withoutBareDots(cut(part)) || fallback;
}

/** Never leaves half of an emoji at the end. */
const cut = (part: string): string => part.slice(0, longestName).replace(/[\ud800-\udbff]$/, '');

/** A file's name without its last extension. */
export function fileBaseName(fileName: string): string {
  return fileName.replace(/\.[^.]*$/, '') || 'material';
}

/** Names such as ".." lead out of the folder they are joined to. Blanks don't count: some systems drop them. */
const withoutBareDots = (part: string): string => (/^[.\s]*$/.test(part) ? part.replaceAll('.', '_') : part);
