import { UserRefusal } from '../errors/customerMessage';
import { type PlainRecord, record } from '../values/records';
import { type ExtraKeys, schemaMatches, schemaMismatch } from './schemaMatches';

/**
 * Refuses a capability document. Users only ever see this one text; `cause` holds the path of the first
 * mismatch, such as "models[0].workflows[2].input_schema.required", for tests and developers.
 */
export function capabilityError(path: string): never {
  throw new UserRefusal('服务器能力合同无法识别或不完整，当前模型暂不可用，请稍后重试', { cause: path });
}

export function mustBeRecord(value: unknown, path: string): PlainRecord {
  return record(value) ?? capabilityError(path);
}

export function mustBeList(value: unknown, path: string): unknown[] {
  return Array.isArray(value) ? value : capabilityError(path);
}

/** The record may have other fields; `extraKeys` is about the records inside these. */
export function mustHold(value: PlainRecord, fields: PlainRecord, extraKeys: ExtraKeys, path: string): void {
  for (const [field, expected] of Object.entries(fields)) {
    const mismatch = schemaMismatch(value[field], expected, extraKeys);
    if (mismatch !== null) capabilityError(`${path}.${field}${mismatch}`);
  }
}

/** These keys and no others. */
export function mustHaveKeys(value: PlainRecord, keys: readonly string[], path: string): void {
  if (!schemaMatches(Object.keys(value), keys)) capabilityError(path);
}

/** A field counts as present whatever it holds, null included. */
export function mustLack(value: PlainRecord, fields: readonly string[], path: string): void {
  const present = fields.find((field) => Object.hasOwn(value, field));
  if (present !== undefined) capabilityError(`${path}.${present}`);
}

/** Checks `available` and `disabled_reason`. The reason may be null only when available. */
export function mustReportAvailability(value: PlainRecord, path: string): void {
  const { available, disabled_reason: reason } = value;
  if (typeof available !== 'boolean') capabilityError(`${path}.available`);
  if (typeof reason !== 'string' && !(available && reason === null)) {
    capabilityError(`${path}.disabled_reason`);
  }
}
