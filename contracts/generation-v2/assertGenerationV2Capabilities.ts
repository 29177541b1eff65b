import { asPlainObject, frozen, type PlainRecord } from '../values/records';
import { assertImageWorkflowCapability } from './assertImageWorkflowCapability';
import {
  capabilityError,
  mustBeList,
  mustBeRecord,
  mustHaveKeys,
  mustHold,
  mustReportAvailability,
} from './capabilityError';
import type { GenerationV2Capabilities, GenerationV2ModelCapability } from './GenerationV2Capabilities';
import { GENERATION_V2_CONTRACT_VERSION } from './generationV2Paths';
import { type ModelContract, modelContract } from './modelContracts';

/**
 * The service's capability document is trusted only as a whole, and only when it describes the very contract
 * that this client was built for: one difference anywhere refuses it. Nothing is repaired or guessed.
 */
export function assertGenerationV2Capabilities(response: unknown): GenerationV2Capabilities {
  const { document, models } = openDocument(response);
  const seen = new Set<unknown>();
  for (const [index, entry] of models.entries()) {
    const { model } = assertModelCapability(entry, `models[${index}]`);
    if (seen.has(model)) capabilityError(`models[${index}].model`);
    seen.add(model);
  }
  return document as unknown as GenerationV2Capabilities;
}

/**
 * The document for the video studio: only its own model is checked in full, so that a change of the image
 * schemas never blocks videos. The result holds that one model.
 */
export function assertMinimaxH3V2Capabilities(response: unknown): GenerationV2Capabilities {
  const { document, models } = openDocument(response);
  const known = new Map<unknown, unknown>();
  for (const [index, value] of models.entries()) {
    const path = `models[${index}]`;
    const entry = mustBeRecord(value, path);
    const { model } = entry;
    const isKnown = model === 'image_gpt_2_5' || model === 'video_minimax_h3';
    if (!isKnown || entry.model_id !== model || known.has(model)) capabilityError(`${path}.model`);
    assertWorkflowIds(entry.workflows, `${path}.workflows`);
    known.set(model, entry);
  }
  const minimax = assertModelCapability(known.get('video_minimax_h3'), 'models.video_minimax_h3');
  return { ...document, models: [minimax] } as unknown as GenerationV2Capabilities;
}

function openDocument(response: unknown): { document: PlainRecord; models: unknown[] } {
  const document = mustBeRecord(response, '');
  if (document.success !== true) capabilityError('success');
  if (document.contract_version !== GENERATION_V2_CONTRACT_VERSION) capabilityError('contract_version');
  const models = mustBeList(document.models, 'models');
  if (models.length === 0) capabilityError('models');
  return { document, models };
}

function assertWorkflowIds(value: unknown, path: string): void {
  const seen = new Set<unknown>();
  for (const [index, workflow] of mustBeList(value, path).entries()) {
    const { id } = mustBeRecord(workflow, `${path}[${index}]`);
    if (typeof id !== 'string' || id === '' || id !== id.trim() || seen.has(id)) {
      capabilityError(`${path}[${index}].id`);
    }
    seen.add(id);
  }
}

/**
 * Pages read the document on every render, and a full check takes milliseconds. An entry that has passed is therefore
 * frozen and cached.
 */
const soundModels = new WeakSet<PlainRecord>();

function assertModelCapability(value: unknown, path: string): GenerationV2ModelCapability {
  const entry = mustBeRecord(value, path);
  if (soundModels.has(entry)) return entry as GenerationV2ModelCapability;
  const highResolution =
    entry.model === 'image_gpt_2_5' && Object.hasOwn(entry, 'resolution_aspect_ratio_sizes');
  const contract = modelContract(entry.model, highResolution) ?? capabilityError(`${path}.model`);
  if (typeof entry.display_name !== 'string' || entry.display_name.trim() === '') {
    capabilityError(`${path}.display_name`);
  }
  mustReportAvailability(entry, path);
  mustHold(entry, contract.fields, 'any', path);
  mustHold(entry, contract.exactFields, 'none', path);
  assertFieldSchema(entry.field_schema, contract.fieldSchema, `${path}.field_schema`);
  assertWorkflows(entry.workflows, contract, highResolution, `${path}.workflows`);
  soundModels.add(frozen(entry));
  return entry as GenerationV2ModelCapability;
}

/** Labels and descriptions may be added to a field, but a field of that name would be an input of its own. */
function assertFieldSchema(value: unknown, expected: PlainRecord, path: string): void {
  const fields = mustBeRecord(value, path);
  mustHold(fields, expected, 'annotations', path);
  mustHaveKeys(fields, Object.keys(expected), path);
  for (const name of Object.keys(expected).filter((field) => field.endsWith('_refs'))) {
    const { items } = asPlainObject(fields[name]);
    const properties = asPlainObject(asPlainObject(items).properties);
    mustHaveKeys(properties, ['role', 'asset_id', 'url'], `${path}.${name}.items.properties`);
  }
}

function assertWorkflows(
  value: unknown,
  contract: ModelContract,
  highResolution: boolean,
  path: string,
): void {
  const workflows = mustBeList(value, path);
  if (workflows.length === 0) capabilityError(path);
  const seen = new Set<unknown>();
  for (const [index, item] of workflows.entries()) {
    const workflowPath = `${path}[${index}]`;
    const workflow = mustBeRecord(item, workflowPath);
    const workspace = contract.workspaces.get(workflow.id);
    if (workspace === undefined || seen.has(workflow.id)) capabilityError(`${workflowPath}.id`);
    seen.add(workflow.id);
    if (workflow.workspace !== workspace) capabilityError(`${workflowPath}.workspace`);
    mustReportAvailability(workflow, workflowPath);
    if (contract.fields.model === 'image_gpt_2_5') {
      assertImageWorkflowCapability(workflow, highResolution, workflowPath);
    }
  }
}
