/*
 * Checks a generation body against the published JSON Schema of its workflow. checkBody finds the
 * model, compares the revision, picks the schema by task and input mode, and turns the validator's
 * errors into lines of text.
 */
import { Ajv, type ValidateFunction } from 'ajv';
import { isRecord } from '../http/read';
import { readCapabilities } from './readCapabilities';

/**
 * Strict mode would reject unknown keywords, and the schemas carry x-forbidden-fields.
 */
const ajv = new Ajv({ strict: false, allErrors: true });
const validators = new Map<string, ValidateFunction>();

/** What a generation body breaks in the published schema of its workflow; nothing when it keeps it. */
export function checkBody({ required_model_revision: revision, ...body }: Record<string, unknown>): string[] {
  // The revision is taken off the body beforehand, because the schemas allow no unlisted property
  // and do not list it.
  const model = readCapabilities().models.find(({ model }) => model === body.model);
  if (!model) return [`no model ${body.model}`];
  if (revision !== model.model_revision) return [`required_model_revision is ${revision}`];

  const id = workflowOf(body);
  const workflow = model.workflows.find((entry) => entry.id === id);
  const schema = body.input_mode === 'manual' ? workflow?.manual_input_schema : workflow?.input_schema;
  if (!schema) return [`no workflow ${id}`];
  const name = `${id}/${body.input_mode ?? ''}`;
  // Compiled at first use and kept per workflow and input mode.
  const validate = validators.get(name) ?? ajv.compile(schema);
  validators.set(name, validate);
  if (validate(body)) return [];
  return (validate.errors ?? []).map(({ instancePath, message, params }) => {
    const detail = isRecord(params) ? JSON.stringify(params) : '';
    return `${instancePath || 'body'} ${message} ${detail}`;
  });
}

/** The workflow that a body is meant for. */
export function workflowOf({ task_type, workspace }: Record<string, unknown>): string {
  const task = task_type === 'detail_collage' ? 'detail' : task_type;
  // A blank task_type falls back to the workspace, while 'hot_clone_image' wins over its workspace
  // 'poster'.
  return String(task || workspace);
}
