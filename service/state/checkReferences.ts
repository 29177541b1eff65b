/*
 * Walks a request value to any depth and throws at the first picture reference that the account
 * does not own. Texts are searched for web addresses, and arrays and records are entered
 * recursively.
 */
import { isRecord } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Account } from './Accounts';
import type { ServiceState } from './ServiceState';

/** Refuses a request that names a picture which this account never uploaded or was given. */
export function checkReferences(state: ServiceState, account: Account, value: unknown): void {
  if (typeof value === 'string') {
    for (const [, id = ''] of value.matchAll(/https?:\/\/([^\s,"']+)/g)) checkAddress(state, account, id);
  } else if (Array.isArray(value)) {
    for (const entry of value) checkReferences(state, account, entry);
  } else if (isRecord(value)) {
    const { asset_id: assetId } = value;
    // An unknown asset yields undefined, which is no account either, so it is refused just like
    // another account's.
    if (typeof assetId === 'string' && state.uploads.assets.get(assetId)?.owner !== account) {
      throw new Refusal('assetUnknown', `no asset ${assetId}`);
    }
    for (const entry of Object.values(value)) checkReferences(state, account, entry);
  }
}

function checkAddress(state: ServiceState, account: Account, address: string): void {
  const [host, folder, id = ''] = address.split('/');
  if (`https://${host}` !== state.origin || folder !== 'files') return;
  if (!state.files.belongsTo(account, id)) throw new Refusal('assetUnknown', `no file ${id}`);
}
