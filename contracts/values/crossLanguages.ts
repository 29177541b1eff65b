/** The languages of cross-border copy: the value that is sent, and its Chinese label. */
export const crossLanguageOptions = Object.entries({
  English: '英语',
  Español: '西班牙语',
  Français: '法语',
  Deutsch: '德语',
  Italiano: '意大利语',
  Português: '葡萄牙语',
  日本語: '日语',
  한국어: '韩语',
  العربية: '阿拉伯语',
  ภาษาไทย: '泰语',
  自定义: '自定义',
}).map(([value, label]) => ({ value, label }));

/** @public */
export const crossLanguageValues = crossLanguageOptions.map(({ value }) => value);

/** @public */
export const crossLanguageDisplay = (language: string): string =>
  crossLanguageOptions.find(({ value }) => value === language)?.label ?? language;

export const crossPlatforms: readonly string[] = [
  'Amazon',
  'Shopify',
  'TikTok Shop',
  'Shopee',
  'Lazada',
  'eBay',
  'Etsy',
  'Temu',
  'AliExpress',
  '独立站',
];
