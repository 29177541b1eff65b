/** Only the ids are sent: the service holds the prompts. */
export const SKU_STYLE_TEMPLATES = [
  {
    id: 'minimal_premium',
    name: '高级极简 SKU 图',
    description: '奶油白背景、柔和自然光、干净高级、产品摄影、浅色台面',
  },
  {
    id: 'white_background',
    name: '电商白底 SKU 图',
    description: '纯白背景、产品居中、数量清楚、无多余装饰',
  },
  {
    id: 'skincare_clean',
    name: '护肤氛围 SKU 图',
    description: '浅绿色、奶油白、植物、泡沫、水润感、清爽护肤氛围',
  },
  {
    id: 'stock_up_set',
    name: '囤货套装 SKU 图',
    description: '多件产品整齐排列、前后错落、套装感、商品丰富但不杂乱',
  },
  {
    id: 'detail_page_premium',
    name: '高端详情页 SKU 图',
    description: '高级产品摄影、统一光影、轻微装饰、留白充足',
  },
] as const;

export const SKU_REFERENCE_MODES = [
  { id: 'auto', name: '自动匹配' },
  { id: 'background', name: '只参考背景' },
  { id: 'lighting', name: '只参考光影' },
  { id: 'composition', name: '只参考摆放构图' },
  { id: 'overall_style', name: '参考整体风格' },
] as const;

export const SKU_PACK_PRESETS = [
  { quantity: 1, label: '单支装' },
  { quantity: 2, label: '两支装' },
  { quantity: 3, label: '三支装' },
  { quantity: 5, label: '五支装' },
] as const;

export const SKU_RATIOS: readonly string[] = ['1:1', '4:5', '3:4', '16:9'];
export const SKU_SIZE_TIER = '1K';
export const SKU_MAX_QUANTITY = 12;
export const SKU_MAX_REFERENCES = 3;

export const skuTemplateName = (id: string): string =>
  SKU_STYLE_TEMPLATES.find((template) => template.id === id)?.name ?? id;

export const skuReferenceModeName = (id: string): string =>
  SKU_REFERENCE_MODES.find((mode) => mode.id === id)?.name ?? id;

export const skuPackLabel = (quantity: number): string =>
  SKU_PACK_PRESETS.find((preset) => preset.quantity === quantity)?.label ?? `${quantity}支装`;

/** Ticked and typed values as whole numbers within the limits, each once, ascending. */
export function effectiveSkuQuantities(values: readonly (number | string)[]): number[] {
  const limited = values.map((value) =>
    Math.min(SKU_MAX_QUANTITY, Math.max(1, Math.round(Number(value)) || 1)),
  );
  return [...new Set(limited)].sort((a, b) => a - b);
}
