import {
  gpt25ResolutionAspectRatioSizes,
  imageModelAspectRatio,
  imageModelRatioOptions,
} from '../values/imageModels';
import type { SizeTier } from '../values/pixelSizes';
import {
  fieldsByWorkflow,
  hasImageWorkflowSchema,
  type WorkflowFields,
  type WorkflowVariant,
} from './imageWorkflowFields';
import type { SchemaNode } from './schemaNodes';
import * as node from './schemaNodes';

/**
 * The input schema that the service must publish for each image workflow, built from the client's own tables.
 * A service that changes a field, a bound or a default thereby switches the model off here, instead of
 * receiving requests made for another contract.
 */

export const ALL_TIERS: readonly SizeTier[] = ['1K', '2K', '4K'];
export const buyerShowRatios: readonly string[] = [
  ...['1:1', '16:9', '9:16', '4:3', '3:4'],
  ...['3:2', '2:3', '5:4', '4:5', '21:9'],
];

interface WorkflowSchema extends SchemaNode {
  properties: SchemaNode;
  required: string[];
}

/** The pixel size of each ratio that a workflow offers at a tier. */
export function imageWorkflowRatioSizes(
  id: string,
  tier: SizeTier,
  buyerShowRestricted = false,
): Record<string, string> {
  const sizes = Object.entries(gpt25ResolutionAspectRatioSizes[tier]);
  if (id === 'white_bg') return Object.fromEntries(sizes.filter(([ratio]) => ratio === '1:1'));
  const restricted = id === 'buyer_show' && buyerShowRestricted;
  return Object.fromEntries(sizes.filter(([ratio]) => !restricted || buyerShowRatios.includes(ratio)));
}

/** Null for a workflow that has no schema. */
export function imageWorkflowSchema(
  id: string,
  workspace: string,
  variant: WorkflowVariant = {},
): WorkflowSchema | null {
  if (!hasImageWorkflowSchema(id)) return null;
  const { properties, required, forbidden }: WorkflowFields = fieldsByWorkflow[id](variant);
  // Workflows with references of their own refuse the ordinary ones, and must be named in each request.
  const dedicated = forbidden !== undefined;
  const ratios = variant.buyerShowRestricted
    ? [...buyerShowRatios]
    : imageModelRatioOptions('image_gpt_2_5').map((option) => option.value);
  const schema: WorkflowSchema = {
    type: 'object',
    additionalProperties: false,
    properties: {
      model: { const: 'image_gpt_2_5' },
      model_id: { const: 'image_gpt_2_5' },
      business_mode: { enum: ['domestic', 'cross'] },
      client_request_id: { type: 'string', minLength: 1, maxLength: 120 },
      quote_fingerprint: { type: 'string', pattern: '^[a-f0-9]{64}$' },
      prompt: node.filledText(),
      aspect_ratio: { enum: ratios, default: '1:1' },
      aspectRatio: {
        enum: ratios.map((ratio) => imageModelAspectRatio('image_gpt_2_5', ratio)),
        default: '1024x1024',
      },
      resolution: { const: '1K', default: '1K' },
      workspace: { const: workspace },
      task_type: dedicated ? { const: id } : { enum: ['', id] },
      output_count: { const: 1 },
      ...properties,
    },
    required: ['model', 'business_mode', 'workspace', ...required],
    ...(forbidden && { 'x-forbidden-fields': forbidden }),
  };
  if (variant.highResolution) addTiers(schema, id, variant);
  return schema;
}

/** Ties each ratio to its one pixel size at every tier. */
function addTiers(schema: WorkflowSchema, id: string, variant: WorkflowVariant): void {
  const isPackage = id === 'sku_image' || id === 'ecommerce_set';
  const tiers = isPackage && !variant.expandedPackageTiers ? ALL_TIERS.slice(0, 1) : ALL_TIERS;
  const defaultTier = id === 'buyer_show' ? '4K' : '1K';
  const sizesOf = (tier: SizeTier) => imageWorkflowRatioSizes(id, tier, variant.buyerShowRestricted);
  schema.properties.resolution = { enum: [...tiers], default: defaultTier };
  schema.properties.aspectRatio = {
    enum: tiers.flatMap((tier) => Object.values(sizesOf(tier))),
    default: sizesOf(defaultTier)['1:1'],
  };
  schema.allOf = tiers.map((tier) => ({
    if: {
      properties: { resolution: { const: tier } },
      ...(tier !== defaultTier && { required: ['resolution'] }),
    },
    // biome-ignore lint/suspicious/noThenProperty: a word of the schema language
    then: {
      properties: {
        aspect_ratio: { enum: Object.keys(sizesOf(tier)) },
        aspectRatio: { enum: Object.values(sizesOf(tier)) },
      },
      allOf: Object.entries(sizesOf(tier)).map(([ratio, size]) => ({
        if: { required: ['aspect_ratio', 'aspectRatio'], properties: { aspect_ratio: { const: ratio } } },
        // biome-ignore lint/suspicious/noThenProperty: a word of the schema language
        then: { properties: { aspectRatio: { const: size } } },
      })),
    },
  }));
}
