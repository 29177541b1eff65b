/*
 * Builds the part of an input schema in which each image workflow differs from the shared base:
 * property nodes, required names and forbidden names. The table maps a workflow id to a function,
 * so each lookup makes new nodes, and ecommerce_set is the entry that reads the variant switches.
 * imageWorkflowSchema narrows the id with hasImageWorkflowSchema, calls the entry, spreads its
 * properties over the base ones and appends its required names. A property given here therefore
 * replaces the base property of the same name as a whole; the two are not merged.
 */
import type { SchemaNode } from './schemaNodes';
import * as node from './schemaNodes';

/** What each image workflow asks for, beside the fields that all of them share. */

/** The variants that the service may publish. */
export interface WorkflowVariant {
  /** The model has 2K and 4K tiers. */
  highResolution?: boolean;
  /** Image sets whose prompts the user writes. */
  manualEcommerce?: boolean;
  /** Image sets of any size from 1 to 12, not only 4, 6, 9 and 12. */
  flexibleEcommerce?: boolean;
  /** Image sets and SKU pictures have the higher tiers too. */
  expandedPackageTiers?: boolean;
  /** Buyer shows offer ten of the ratios, not all. */
  buyerShowRestricted?: boolean;
}

export interface WorkflowFields {
  /** Added to the base properties, or in place of them. */
  properties: SchemaNode;
  required: string[];
  /**
   * Its mere presence, even as an empty list, makes imageWorkflowSchema fix the base task_type to
   * the workflow id; without it the empty string passes too.
   */
  forbidden?: string[];
}

/**
 * The smaller bounds of items in ecommerceFields, 4 and 12, are the ends of this list and must
 * move with it.
 */
export const ecommerceLegacyCounts: readonly number[] = [4, 6, 9, 12];
export const ecommerceFlexibleCounts: readonly number[] = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12];

/**
 * The type has to follow the spread, or the 'array<object>' of referenceSchema would win. Without
 * an argument, params is a closed record of no properties, so it accepts just an empty object.
 */
const ordinaryFields = (params: SchemaNode = node.closedRecord({})): SchemaNode => ({
  image_refs: { ...node.referenceSchema(['reference_image']), type: 'array' },
  urls: node.textOrList(),
  params,
});

/** One picture that holds a grid, which the client cuts into tiles. */
function collageParams(rows: number[], columns: number, counts: number[], more: SchemaNode): SchemaNode {
  return node.closedRecord(
    {
      slice_rows: { type: 'integer', enum: rows },
      slice_cols: { const: columns },
      display_output_count: { type: 'integer', enum: counts },
      client_result_flow: { const: 'collage_then_client_slice' },
      tile_ratio: node.filledText(),
      tile_aspect_ratio: node.filledText(),
    },
    more,
  );
}

const GRID_FIELDS = ['slice_rows', 'slice_cols', 'display_output_count'];
const fourTiles = () => collageParams([2], 2, [4], { required: [...GRID_FIELDS, 'client_result_flow'] });
/**
 * The enums alone would let 2 rows go with 9 tiles, so oneOf pairs them: 2 × 3 = 6 and 3 × 3 = 9.
 * The pairing needs all the grid fields to be required, because a property that is absent
 * satisfies its const.
 */
const detailTiles = () =>
  collageParams([2, 3], 3, [6, 9], {
    required: [...GRID_FIELDS],
    oneOf: [
      { properties: { slice_rows: { const: 2 }, display_output_count: { const: 6 } } },
      { properties: { slice_rows: { const: 3 }, display_output_count: { const: 9 } } },
    ],
  });

function ecommerceFields({ manualEcommerce, flexibleEcommerce }: WorkflowVariant): WorkflowFields {
  const item = node.closedRecord(
    {
      index: node.wholeNumber(1, 12),
      image_type: node.filledText(),
      ratio: { enum: ['1:1', '4:5', '3:4'] },
      references: { type: 'array', uniqueItems: true, items: node.imageToken() },
      prompt: node.filledText(),
      negative_prompt: node.nullableText(),
    },
    { required: ['index', 'image_type', 'ratio', 'prompt'] },
  );
  const manualAsset = node.closedRecord(
    {
      asset_id: node.filledText(),
      url: node.linkText(),
      role: { enum: ['product', 'model', 'scene', 'style', 'reference'] },
      token: node.imageToken(),
    },
    { required: ['role', 'token'], oneOf: node.oneSource() },
  );
  // These keys are used twice, as properties and as required names, so a field added to either
  // branch becomes mandatory at once.
  const source: SchemaNode = manualEcommerce
    ? { input_mode: { const: 'manual' }, assets: node.listOf(manualAsset, 1, 9) }
    : { analysis_id: { type: 'string', minLength: 1, maxLength: 80 } };
  const forbidden = ['image_refs', 'urls', 'params.ecommerce_set', 'items.reference_asset_ids'];
  return {
    properties: {
      prompt: node.blankText(),
      output_count: {
        type: 'integer',
        enum: [...(flexibleEcommerce ? ecommerceFlexibleCounts : ecommerceLegacyCounts)],
      },
      ...source,
      mode: { enum: ['main_image_set', 'detail_page_set'] },
      format: { enum: ['jpeg', 'png'], default: 'jpeg' },
      items: node.listOf(item, flexibleEcommerce ? 1 : 4, 12),
    },
    required: ['task_type', 'output_count', ...Object.keys(source), 'mode', 'items'],
    forbidden: manualEcommerce ? [...forbidden, 'analysis_id'] : forbidden,
  };
}

/**
 * The satisfies clause checks each entry but keeps the literal keys, from which ImageWorkflowId is
 * derived; a plain type annotation would widen them to string.
 */
export const fieldsByWorkflow = {
  poster: () => ({ properties: ordinaryFields(), required: ['prompt'] }),
  multi_image: () => ({
    properties: { ...ordinaryFields(), output_count: node.wholeNumber(1, 10) },
    required: ['prompt'],
  }),
  product_main: () => ({ properties: ordinaryFields(fourTiles()), required: ['params', 'prompt'] }),
  // Replaces the base task_type, which would have taken '' or 'detail'.
  detail: () => ({
    properties: { ...ordinaryFields(detailTiles()), task_type: { const: 'detail_collage' } },
    required: ['params', 'task_type', 'prompt'],
  }),
  // When the model has higher tiers, addTiers replaces aspectRatio by the square size of each
  // tier, while aspect_ratio keeps the const given here.
  white_bg: () => ({
    properties: {
      ...ordinaryFields(),
      aspect_ratio: { const: '1:1', default: '1:1' },
      aspectRatio: { const: '1024x1024', default: '1024x1024' },
    },
    required: ['prompt'],
  }),
  hot_clone_image: () => ({
    properties: {
      prompt: node.nullableText(),
      user_requirements: node.nullableText(),
      reference_roles: node.closedRecord(
        { own_product: node.listOf(node.asset(), 1, 1), hot_reference: node.listOf(node.asset(), 1, 1) },
        { required: ['own_product', 'hot_reference'] },
      ),
    },
    required: ['task_type', 'reference_roles'],
    forbidden: ['image_refs', 'urls', 'role_indices'],
  }),
  sku_image: () => ({
    properties: {
      prompt: node.blankText(),
      sku_quantity: node.wholeNumber(1, 12),
      template_id: {
        type: 'string',
        enum: [
          'detail_page_premium',
          'minimal_premium',
          'skincare_clean',
          'stock_up_set',
          'white_background',
        ],
        default: 'minimal_premium',
      },
      reference_mode: {
        type: 'string',
        enum: ['auto', 'background', 'composition', 'lighting', 'overall_style'],
        default: 'auto',
      },
      product_image_ref: node.asset(),
      reference_image_refs: { type: 'array', maxItems: 3, items: node.asset(), default: [] },
      selling_points: node.textOrList(),
    },
    required: ['task_type', 'sku_quantity', 'product_image_ref'],
    forbidden: ['image_refs', 'urls', 'size_tier', 'role_indices'],
  }),
  ecommerce_set: ecommerceFields,
  // Exactly one product is needed, while buyer_reference may be empty or left out.
  buyer_show: () => ({
    properties: {
      params: fourTiles(),
      reference_roles: node.closedRecord(
        { product: node.listOf(node.asset(), 1, 1), buyer_reference: node.listOf(node.asset(), 0, 1) },
        { required: ['product'] },
      ),
    },
    required: ['params', 'prompt', 'task_type', 'reference_roles'],
    forbidden: ['image_refs', 'urls', 'role_indices'],
  }),
} satisfies Record<string, (variant: WorkflowVariant) => WorkflowFields>;

type ImageWorkflowId = keyof typeof fieldsByWorkflow;

/** `product_main_fast` and `hot_clone_fast` have no schema: they may be listed, but never used. */
export function hasImageWorkflowSchema(id: string): id is ImageWorkflowId {
  // An own-key check keeps inherited names such as 'toString' from passing as workflows.
  return Object.hasOwn(fieldsByWorkflow, id);
}
