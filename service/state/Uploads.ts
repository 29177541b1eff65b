/*
 * Holds uploads in memory: slots by upload id while a file is on its way, assets by asset id once
 * one is added. Preparing a slot makes no asset, and `prepare` returns the very object the map
 * holds, so a later change to its `stored` or `asset` shows in every lookup.
 */
import { randomUUID } from 'node:crypto';
import type { Account } from './Accounts';

export interface Asset {
  id: string;
  owner: Account;
  kind: string;
  url: string;
  name: string;
  type: string;
  size: number;
}

/** An upload on its way: prepared, then stored, then completed into an asset. */
export interface Slot {
  objectKey: string;
  uploadId: string;
  owner: Account;
  kind: string;
  name: string;
  type: string;
  stored: { url: string; size: number } | null;
  asset: Asset | null;
}

export class Uploads {
  readonly slots = new Map<string, Slot>();
  readonly assets = new Map<string, Asset>();

  prepare(account: Account, kind: string, name: string, type: string): Slot {
    const uploadId = randomUUID();
    const objectKey = `uploads/${account.id}/${uploadId}`;
    const slot: Slot = {
      objectKey,
      uploadId,
      owner: account,
      kind,
      name,
      type,
      stored: null,
      asset: null,
    };
    this.slots.set(uploadId, slot);
    return slot;
  }

  addAsset(asset: Omit<Asset, 'id'>): Asset {
    // Without its dashes the UUID leaves 32 hex digits after the prefix.
    const added = { id: `asset_${randomUUID().replaceAll('-', '')}`, ...asset };
    this.assets.set(added.id, added);
    return added;
  }
}
