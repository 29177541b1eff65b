import type { ApiClient } from '../../api/ApiClient';
import { repeatLostOrders } from '../../api/transport/repeatLostOrders';
import { randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { type ContentPackage, parseContentPackage } from './ContentPackage';
import type { CopyKind } from './copyKinds';

/** One paid request under a new id. `form` names its fields as the request does. Throws when the reply is a failure. */
export async function requestCopy(
  api: Pick<ApiClient, 'generateContentPackage'>,
  kind: CopyKind,
  form: Readonly<Record<string, string>>,
): Promise<ContentPackage> {
  const id = `${kind}_content_${surroundings.now()}_${randomUuid().slice(0, 6)}`;
  return repeatLostOrders({ ...form, platform: kind, client_request_id: id }, async (order) =>
    parseContentPackage(await api.generateContentPackage(order)),
  );
}
