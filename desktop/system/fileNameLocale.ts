/** Without a UTF-8 locale, Linux programs can't show or return non-ASCII file names. */
export function fileNameLocale(): Record<string, string> {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const knowsAll = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return process.platform === 'linux' && !knowsAll ? { LC_ALL: 'C.UTF-8' } : {};
}
