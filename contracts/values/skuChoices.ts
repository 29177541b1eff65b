/** The looks of an SKU picture, and what a reference picture may give it, as the service names them. */

export const SKU_TEMPLATES: readonly unknown[] = [
  'minimal_premium',
  'white_background',
  'skincare_clean',
  'stock_up_set',
  'detail_page_premium',
];

export const SKU_REFERENCE_MODES: readonly unknown[] = [
  'auto',
  'background',
  'lighting',
  'composition',
  'overall_style',
];
