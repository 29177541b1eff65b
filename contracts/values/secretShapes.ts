const hidden = '<redacted>';

/**
 * How secrets look in plain text. The diagnostic log and tickets hide them. Every pattern must take linear time, since
 * replies are outside input.
 */
export const SECRET_SHAPES: readonly (readonly [RegExp, string])[] = [
  [/Bearer\s+[\w.~+/=-]+/gi, `Bearer ${hidden}`],
  [/(\bauthorization["']?\s*[:=][\s"']*(?:basic|digest|negotiate)\s+)[^\s"',<\\]+/gi, `$1${hidden}`],
  [/\b((?:set-)?cookie\s*:\s*)[^\r\n"'\\]+/gi, `$1${hidden}`],
  [/at_[\w.-]+/g, `at_${hidden}`],
  [/ck_[\w.-]+/g, `ck_${hidden}`],
  // A signed web token, under whatever name.
  [/\beyJ[\w-]{10,}(?:\.[\w-]+){1,2}/g, hidden],
  // Object storages answer in XML.
  [/<([\w:.-]{0,40}(?:key|token|secret|passw|sign|credential)[\w:.-]{0,40})>[^<]+/gi, `<$1>${hidden}`],
  [
    /'([\w-]{0,40}(?:key|token|secret|passw|sign|credential|cookie|jwt)[\w-]{0,40})'\s*:\s*'[^']*/gi,
    `'$1':'${hidden}`,
  ],
  // The login in an address, such as ftp://name:password@host.
  [/\b([a-z][a-z\d+.-]{1,20}:\/\/)[^\s/@:"'<>]{1,200}:[^\s/@"'<>]{0,200}@/gi, `$1${hidden}@`],
  // Mobile numbers of the mainland.
  [/(?<![\w-])(?:\+?86[- ]?)?1[3-9]\d{9}(?![\w-])/g, hidden],
];
