import { expect, test } from 'vitest';
import { buildSkuImageRequest } from './skuImageRequest';
import { effectiveSkuQuantities } from './skuPresets';

const input = {
  businessMode: 'crossBorder',
  clientRequestId: 'sku-1',
  productImageUrl: 'https://files.example/product.jpg',
  referenceImageUrls: [],
  referenceMode: 'lighting',
  skuQuantity: 7,
  templateId: 'stock_up_set',
  aspectRatio: '4:5',
} as const;

test.each([
  [
    { resolution: '2K' },
    {
      size_tier: '1K',
      reference_mode: 'auto',
      business_mode: 'crossBorder',
      params: { sku_quantity_label: '7支装' },
    },
  ],
  [
    { model: 'image_nanoBanana2', resolution: '4K', referenceImageUrls: ['https://files.example/style.jpg'] },
    {
      size_tier: '4K',
      reference_mode: 'lighting',
      urls: [input.productImageUrl, 'https://files.example/style.jpg'],
      params: { reference_image_count: 1 },
    },
  ],
  [
    { model: 'image_gpt_2_5', resolution: '2K' },
    { resolution: '2K', reference_mode: 'auto', business_mode: 'cross', sku_quantity: 7 },
  ],
])('builds the request for %j', (choice, body) => {
  expect(buildSkuImageRequest({ ...input, ...choice })).toMatchObject(body);
});

test.each([
  [{ model: 'image_vessa3_1' }, '不支持的 SKU 图片模型'],
  [{ model: 'image_vessa2_5' }, 'Vessa2.5 不支持 4:5 比例'],
  [{ model: 'image_nanoBanana2', resolution: '8K' }, 'SKU 图片分辨率不合法'],
])('refuses %j', (choice, message) => {
  expect(() => buildSkuImageRequest({ ...input, ...choice })).toThrow(message);
});

test('quantities are whole, limited, distinct and ascending', () => {
  expect(effectiveSkuQuantities([5, 2, '2.4', '15', 'x', '-3'])).toEqual([1, 2, 5, 12]);
});
