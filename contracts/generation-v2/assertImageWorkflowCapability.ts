/*
 * Compares one image workflow of the capability document with the fields this client expects for
 * it, and refuses the entry on a mismatch. The published entry first shows which allowed variant
 * the service runs; the expected schema and lists of that variant are then computed, cached and
 * compared. Submit fields, the manual schema and the resolution tiers follow. The order matters,
 * because later steps cast values that earlier ones have checked.
 */
import type { SizeTier } from '../values/pixelSizes';
import { asPlainObject, type PlainRecord } from '../values/records';
import {
  capabilityError,
  mustBeList,
  mustBeRecord,
  mustHaveKeys,
  mustHold,
  mustLack,
  mustReportAvailability,
} from './capabilityError';
import { ecommerceFlexibleCounts, type WorkflowVariant } from './imageWorkflowFields';
import {
  ALL_TIERS,
  buyerShowRatios,
  imageWorkflowRatioSizes,
  imageWorkflowSchema,
} from './imageWorkflowSchema';
import { schemaMatches } from './schemaMatches';

export const MANUAL_INPUT_MODES: readonly string[] = ['analysis', 'manual'];
/**
 * The poster's 1K ratios stand for the full set. A tier's unavailable ratios are whatever its own
 * sizes lack from it.
 */
const ALL_RATIOS = Object.keys(imageWorkflowRatioSizes('poster', '1K'));

/** Which of the allowed variants the service has published. */
export function publishedVariant(workflow: PlainRecord, highResolution: boolean): WorkflowVariant {
  const fields = asPlainObject(asPlainObject(workflow.input_schema).properties);
  // Only the enum of a single field is compared to recognise a variant. That is enough, because
  // the entry is afterwards held to the complete schema of the variant found here.
  const offers = (field: string, values: readonly unknown[]) =>
    schemaMatches(asPlainObject(fields[field]).enum, values);
  return {
    highResolution,
    flexibleEcommerce: workflow.id === 'ecommerce_set' && offers('output_count', ecommerceFlexibleCounts),
    expandedPackageTiers: highResolution && isPackage(workflow.id) && offers('resolution', ALL_TIERS),
    buyerShowRestricted: workflow.id === 'buyer_show' && offers('aspect_ratio', buyerShowRatios),
  };
}

/** Checks the entry of a workflow whose id and workspace are already known to be sound. */
export function assertImageWorkflowCapability(
  workflow: PlainRecord,
  highResolution: boolean,
  path: string,
): void {
  // The mere presence of the key decides, so an input_modes of null is held to the exact list and
  // refused, not taken as a workflow without manual mode.
  const hasManualMode = workflow.id === 'ecommerce_set' && Object.hasOwn(workflow, 'input_modes');
  if (hasManualMode) mustHold(workflow, { input_modes: MANUAL_INPUT_MODES }, 'none', path);
  else mustLack(workflow, ['input_modes', 'manual_input_schema'], path);

  const variant = publishedVariant(workflow, highResolution);
  const expected = expectedFields(workflow, variant);
  // Without a schema for this workflow there is nothing to compare, so the submit fields and the
  // tiers go unchecked too.
  if (!expected) return;
  // Has to come before assertSubmitFields, which spreads required_fields as a list without a check
  // of its own.
  mustHold(workflow, expected, 'annotations', path);
  assertSubmitFields(workflow, path);
  if (hasManualMode) {
    // Built from the published variant, so the manual schema has to agree with the main one on
    // counts and tiers.
    const manual = expectedFields(workflow, { ...variant, manualEcommerce: true });
    mustHold(workflow, { manual_input_schema: manual?.input_schema }, 'annotations', path);
  }
  if (highResolution) assertTiers(workflow, variant, `${path}.resolution_options`);
  else mustLack(workflow, ['resolution_options'], path);
}

/**
 * Null is a stored answer, for a workflow without a schema; undefined means that the key has not
 * been computed yet.
 */
const knownFields = new Map<string, PlainRecord | null>();

/** The schema and the lists derived from it; null for a workflow without a schema. Cached per variant. */
function expectedFields({ id, workspace }: PlainRecord, variant: WorkflowVariant): PlainRecord | null {
  // The variant belongs in the key because the same id has different schemas under different
  // flags. The result is shared by later calls with this key, so it must not be changed.
  const key = JSON.stringify([id, workspace, variant]);
  let fields = knownFields.get(key);
  if (fields === undefined) {
    const schema = imageWorkflowSchema(String(id), String(workspace), variant);
    const names = Object.keys(schema?.properties ?? {});
    // A null schema passes through `&&` as null and is cached as such. Otherwise the three lists
    // follow from the schema, so they can't drift apart from it.
    fields = schema && {
      input_schema: schema,
      required_fields: schema.required,
      public_fields: names,
      optional_fields: names.filter((name) => !schema.required.includes(name)),
    };
    knownFields.set(key, fields);
  }
  return fields;
}

/** Submitting also needs a request id. The fingerprint of a quote may be required with it, or not. */
function assertSubmitFields(workflow: PlainRecord, path: string): void {
  const required = [...(workflow.required_fields as string[]), 'client_request_id'];
  // For required fields a and b, the list a, b, client_request_id is accepted with or without
  // quote_fingerprint at its end. The longer form is tried quietly first; the check below then
  // reports any mismatch against the shorter one.
  if (schemaMatches(workflow.submit_required_fields, [...required, 'quote_fingerprint'])) return;
  mustHold(workflow, { submit_required_fields: required }, 'none', path);
}

function assertTiers(workflow: PlainRecord, variant: WorkflowVariant, path: string): void {
  const tiers = mustBeList(workflow.resolution_options, path).map((tier, index) =>
    mustBeRecord(tier, `${path}[${index}]`),
  );
  const resolutions = tiers.map((tier) => tier.resolution);
  // Once this has passed, each resolution is a known tier, which the cast to SizeTier below
  // depends on.
  if (!schemaMatches(resolutions, ALL_TIERS)) capabilityError(path);
  for (const [index, tier] of tiers.entries()) {
    const tierPath = `${path}[${index}]`;
    mustReportAvailability(tier, tierPath);
    const resolution = tier.resolution as SizeTier;
    // For a package without expanded tiers, 2K and 4K are still listed but must be unavailable,
    // while 1K is checked like that of other workflows.
    const isPending = isPackage(workflow.id) && !variant.expandedPackageTiers && resolution !== '1K';
    if (isPending && tier.available) capabilityError(`${tierPath}.available`);
    // A pending tier must publish no sizes at all. The filter below then expects every ratio among
    // its unavailable ones.
    const sizes = isPending
      ? {}
      : imageWorkflowRatioSizes(String(workflow.id), resolution, variant.buyerShowRestricted);
    const lists = {
      aspect_ratio_sizes: sizes,
      unavailable_aspect_ratios: ALL_RATIOS.filter((ratio) => !Object.hasOwn(sizes, ratio)),
    };
    mustHold(tier, lists, 'none', tierPath);
    mustHaveKeys(tier, ['resolution', 'available', 'disabled_reason', ...Object.keys(lists)], tierPath);
  }
}

/** SKU pictures and image sets, whose higher tiers the service opens later than the others. */
function isPackage(id: unknown): boolean {
  return id === 'sku_image' || id === 'ecommerce_set';
}
