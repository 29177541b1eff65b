import type { PlainRecord } from '../values/records';

/**
 * The value of a form field by a part of its name: names end with the field's label, such as
 * "param_product_ratio_输出比例". Only the first matching field counts, even when it is empty.
 */
export function paramValue(params: PlainRecord, labelPart: string, fallback = ''): string {
  const name = Object.keys(params).find((key) => key.includes(labelPart));
  const value = name === undefined ? '' : params[name];
  return (typeof value === 'string' && value.trim()) || fallback;
}
