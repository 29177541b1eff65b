import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { asPlainObject } from '../../../contracts/values/records';
import { unwrapEnvelope } from './requestJson';
import type { ServiceConnection } from './ServiceConnection';

/** For account and support calls, whose refusal can arrive with status 200 and only `success` to tell it. */
export async function sendChange(
  service: ServiceConnection,
  method: string,
  path: string,
  body?: unknown,
): Promise<unknown> {
  const reply = await service.send(method, path, body, { unwrap: false });
  const result = unwrapEnvelope(reply);
  // Unwrapping drops the refusal when the reply also has `data`.
  if (asPlainObject(reply).success === false) throw new ApiRequestError(200, reply);
  return result;
}
