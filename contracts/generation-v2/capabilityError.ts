import { UserRefusal } from '../errors/customerMessage';
import { type PlainRecord, record } from '../values/records';
import { type ExtraKeys, schemaMismatch } from './schemaMatches';

/**
 * Refuses a capability document. Users only ever see this one text; `cause` holds the path of the first
 * mismatch, such as "models[0].workflows[2].input_schema.required", for tests and developers.
 */
export function capabilityError(path: string): never {
  throw new UserRefusal('服务器能力合同无法识别或不完整，当前模型暂不可用，请稍后重试', { cause: path });
}

export function mustMatch(actual: unknown, expected: unknown, extraKeys: ExtraKeys, path: string): void {
  const mismatch = schemaMismatch(actual, expected, extraKeys);
  if (mismatch !== null) capabilityError(path + mismatch);
}

export function mustBeRecord(value: unknown, path: string): PlainRecord {
  return record(value) ?? capabilityError(path);
}

export function mustBeList(value: unknown, path: string): unknown[] {
  return Array.isArray(value) ? value : capabilityError(path);
}

/** Whatever can be switched off says so, and why. Only something available may leave the reason null. */
export function mustTellAvailability(value: PlainRecord, path: string): void {
  if (typeof value.available !== 'boolean') capabilityError(`${path}.available`);
  const valid =
    typeof value.disabled_reason === 'string' || (value.available && value.disabled_reason === null);
  if (!valid) capabilityError(`${path}.disabled_reason`);
}
