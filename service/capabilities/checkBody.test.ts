/*
 * Checks that checkBody accepts one sound request of each workflow and refuses it after a single
 * change. Each row names a workspace, the fields that make a valid body on top of the base, and
 * the fields that break it. Three more changes are tried on every row: no revision, the canvas of
 * another ratio, and another tier.
 */
import { expect, test } from 'vitest';
import { checkBody } from './checkBody';

/**
 * Ratio, canvas and tier belong together: 3:4 at 2K is 1728x2304. A row that changes the ratio
 * must change the canvas too, as white_bg does.
 */
const base = {
  model: 'image_gpt_2_5',
  business_mode: 'cross',
  client_request_id: 'one',
  output_count: 1,
  aspect_ratio: '3:4',
  aspectRatio: '1728x2304',
  resolution: '2K',
  required_model_revision: 2,
};
/**
 * The count follows from the sides: grid(2, 2) shows 4. That makes grid(2, 3) consistent in
 * itself, so product_main refuses it for its columns.
 */
const grid = (rows: number, columns: number) => ({
  slice_rows: rows,
  slice_cols: columns,
  display_output_count: rows * columns,
  client_result_flow: 'collage_then_client_slice',
});
const asset = { asset_id: 'asset_1' };
const item = {
  index: 1,
  image_type: '首图',
  ratio: '3:4',
  references: ['@图片1'],
  prompt: '杯子',
  negative_prompt: '',
};
/**
 * Lacks analysis_id and assets; each of the two set rows adds its own.
 */
const set = { task_type: 'ecommerce_set', mode: 'main_image_set', format: 'jpeg', items: [item] };

/** One request of every workflow, as the wire carries it, and a change that breaks it. */
test.each([
  ['poster', { prompt: '杯子', image_refs: [] }, { output_count: 2 }],
  ['multi_image', { prompt: '杯子', output_count: 10 }, { output_count: 11 }],
  ['product_main', { prompt: '杯子', params: grid(2, 2) }, { params: grid(2, 3) }],
  ['detail', { prompt: '杯子', task_type: 'detail_collage', params: grid(3, 3) }, { params: grid(4, 3) }],
  ['white_bg', { prompt: '杯子', aspect_ratio: '1:1', aspectRatio: '2048x2048' }, { aspect_ratio: '3:4' }],
  [
    'buyer_show',
    { prompt: '杯子', task_type: 'buyer_show', params: grid(2, 2), reference_roles: { product: [asset] } },
    { image_refs: [] },
  ],
  [
    'poster',
    { task_type: 'hot_clone_image', reference_roles: { own_product: [asset], hot_reference: [asset] } },
    { reference_roles: { own_product: [asset] } },
  ],
  [
    'image',
    { task_type: 'sku_image', sku_quantity: 3, product_image_ref: asset, selling_points: ['轻'] },
    { prompt: '杯子' },
  ],
  ['multi_image', { ...set, analysis_id: 'a1' }, { assets: [] }],
  [
    'multi_image',
    { ...set, input_mode: 'manual', assets: [{ ...asset, role: 'product', token: '@图片1' }] },
    { assets: [{ ...asset, url: 'https://a.test/1.png', role: 'product', token: '@图片1' }] },
  ],
])('%s %j', (workspace, fields, breaking) => {
  // The row's fields come last, so they replace those of the base.
  const body = { ...base, workspace, ...fields };
  expect(checkBody(body)).toEqual([]);
  expect(checkBody({ ...body, ...breaking })).not.toEqual([]);
  // Stopped by the revision comparison, before any schema is used.
  expect(checkBody({ ...body, required_model_revision: undefined })).not.toEqual([]);
  // The canvas of another ratio, and of another tier.
  expect(checkBody({ ...body, aspectRatio: '2304x1728' })).not.toEqual([]);
  // At 1K a ratio of 3:4 needs 864x1152, so the 2K canvas no longer fits.
  expect(checkBody({ ...body, resolution: '1K' })).not.toEqual([]);
});
