import type { SizeTier } from '../values/pixelSizes';
import { asPlainObject, type PlainRecord } from '../values/records';
import {
  capabilityError,
  mustBeList,
  mustBeRecord,
  mustMatch,
  mustTellAvailability,
} from './capabilityError';
import { ecommerceFlexibleCounts, type WorkflowVariant } from './imageWorkflowFields';
import {
  ALL_TIERS,
  buyerShowRatios,
  imageWorkflowRatioSizes,
  imageWorkflowSchema,
} from './imageWorkflowSchema';
import { schemaMatches } from './schemaMatches';

export const MANUAL_INPUT_MODES = ['analysis', 'manual'];

/** Which of the variants that are open to it the service has published. */
export function publishedVariant(workflow: PlainRecord, highResolution: boolean): WorkflowVariant {
  const fields = asPlainObject(asPlainObject(workflow.input_schema).properties);
  const offers = (field: string, values: readonly unknown[]) =>
    schemaMatches(asPlainObject(fields[field]).enum, values);
  return {
    highResolution,
    flexibleEcommerce: workflow.id === 'ecommerce_set' && offers('output_count', ecommerceFlexibleCounts),
    expandedPackageTiers: highResolution && isPackage(workflow.id) && offers('resolution', ALL_TIERS),
    buyerShowRestricted: workflow.id === 'buyer_show' && offers('aspect_ratio', buyerShowRatios),
  };
}

/** Checks an entry whose id and workspace are already known to be sound. */
export function assertImageWorkflowCapability(
  workflow: PlainRecord & { id: string; workspace: string },
  highResolution: boolean,
  path: string,
): void {
  const { id, workspace } = workflow;
  const hasManualMode = id === 'ecommerce_set' && Object.hasOwn(workflow, 'input_modes');
  if (hasManualMode) mustMatch(workflow.input_modes, MANUAL_INPUT_MODES, 'none', `${path}.input_modes`);
  else if (Object.hasOwn(workflow, 'input_modes')) capabilityError(`${path}.input_modes`);
  else if (Object.hasOwn(workflow, 'manual_input_schema')) capabilityError(`${path}.manual_input_schema`);

  const variant = publishedVariant(workflow, highResolution);
  const schema = imageWorkflowSchema(id, workspace, variant);
  if (!schema) return;
  mustMatch(workflow.input_schema, schema, 'annotations', `${path}.input_schema`);
  const names = Object.keys(schema.properties);
  mustMatch(workflow.required_fields, schema.required, 'none', `${path}.required_fields`);
  mustMatch(workflow.public_fields, names, 'none', `${path}.public_fields`);
  const optional = names.filter((name) => !schema.required.includes(name));
  mustMatch(workflow.optional_fields, optional, 'none', `${path}.optional_fields`);
  const submitted = [...schema.required, 'client_request_id'];
  if (!schemaMatches(workflow.submit_required_fields, [...submitted, 'quote_fingerprint'])) {
    mustMatch(workflow.submit_required_fields, submitted, 'none', `${path}.submit_required_fields`);
  }
  if (hasManualMode) {
    const manual = imageWorkflowSchema(id, workspace, { ...variant, manualEcommerce: true });
    mustMatch(workflow.manual_input_schema, manual, 'annotations', `${path}.manual_input_schema`);
  }

  if (highResolution) assertTiers(workflow, variant, `${path}.resolution_options`);
  else if (Object.hasOwn(workflow, 'resolution_options')) capabilityError(`${path}.resolution_options`);
}

function assertTiers(workflow: PlainRecord & { id: string }, variant: WorkflowVariant, path: string): void {
  const tiers = mustBeList(workflow.resolution_options, path).map((option, index) =>
    mustBeRecord(option, `${path}[${index}]`),
  );
  mustMatch(
    tiers.map((tier) => tier.resolution),
    ALL_TIERS,
    'none',
    path,
  );
  for (const [index, tier] of tiers.entries()) {
    const tierPath = `${path}[${index}]`;
    mustTellAvailability(tier, tierPath);
    const resolution = tier.resolution as SizeTier;
    const isPending = isPackage(workflow.id) && !variant.expandedPackageTiers && resolution !== '1K';
    if (isPending && tier.available) capabilityError(`${tierPath}.available`);
    const sizes = isPending
      ? {}
      : imageWorkflowRatioSizes(workflow.id, resolution, variant.buyerShowRestricted);
    const published = {
      resolution,
      available: tier.available,
      disabled_reason: tier.disabled_reason,
      aspect_ratio_sizes: sizes,
      unavailable_aspect_ratios: ALL_RATIOS.filter((ratio) => !Object.hasOwn(sizes, ratio)),
    };
    mustMatch(tier, published, 'none', tierPath);
  }
}

const ALL_RATIOS = Object.keys(imageWorkflowRatioSizes('poster', '1K'));

/** SKU pictures and image sets, whose higher tiers the service opens later than the others. */
function isPackage(id: unknown): boolean {
  return id === 'sku_image' || id === 'ecommerce_set';
}
