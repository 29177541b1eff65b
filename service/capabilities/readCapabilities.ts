/*
 * Gives typed access to the published capability document, which is read from disk at the first
 * call and then shared by all callers.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { projectRoot } from '../projectRoot';

export interface WorkflowEntry {
  id: string;
  workspace: string;
  available: boolean;
  disabled_reason: string | null;
  input_schema: object;
  /**
   * Present only for a workflow that also takes manual input.
   */
  manual_input_schema?: object;
  resolution_options: { resolution: string; available: boolean; disabled_reason: string | null }[];
}

export interface ModelEntry {
  model: string;
  model_revision: number;
  available: boolean;
  disabled_reason: string | null;
  /** Tier, then ratio, to the canvas as WIDTHxHEIGHT. */
  resolution_aspect_ratio_sizes: Record<string, Record<string, string>>;
  workflows: WorkflowEntry[];
}

export interface Capabilities {
  success: true;
  contract_version: 2;
  models: ModelEntry[];
}

/**
 * Lives as long as the process, so a rewritten file shows after a restart.
 */
let published: Capabilities | null = null;

/** The published document; `writeCapabilities.mjs` beside it writes the file. */
export function readCapabilities(): Capabilities {
  // The cast checks nothing; the interfaces must follow what the writer produces.
  published ??= JSON.parse(
    readFileSync(join(projectRoot(), 'service/capabilities/generation-v2.json'), 'utf8'),
  ) as Capabilities;
  return published;
}
