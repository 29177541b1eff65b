import { createStore } from 'zustand/vanilla';
import type { LocalAssetFilter } from '../../contracts/bridge/assetChannels';
import { failureMessage } from '../../contracts/errors/failureMessage';
import { isSameJson } from '../../contracts/values/records';
import { type LocalAssetItem, loadLocalAssets } from './localAssets';

const PAGE_SIZE = 120;

interface AssetPagesState {
  /** The filter that `items` were listed with; they stay until those of the next one have arrived. */
  readonly filter: LocalAssetFilter | null;
  readonly items: readonly LocalAssetItem[];
  readonly total: number;
  readonly hasMore: boolean;
  readonly root: string;
  readonly error: string;
  /** Says which assets the library lacks. */
  readonly notice: string;
}

/** The start of the host's list of assets, which grows a page at a time. Only the latest request may answer. */
export class AssetPages {
  private readonly store = createStore<AssetPagesState>(() => ({
    filter: null,
    items: [],
    total: 0,
    hasMore: false,
    root: '',
    error: '',
    notice: '',
  }));
  private filter: LocalAssetFilter = {};
  /** The offset of the next page. */
  private listed = 0;
  private latest: object | null = null;

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  show = (filter: LocalAssetFilter): Promise<void> => {
    if (filter !== this.filter) this.listed = 0;
    this.filter = filter;
    return this.reload();
  };

  /** Lists as many as before, so that the view keeps its place. */
  reload = (): Promise<void> => this.load(0, Math.max(this.listed, PAGE_SIZE));

  loadMore = (): void => {
    const { hasMore, filter } = this.getState();
    if (hasMore && filter === this.filter && !this.latest) void this.load(this.listed, PAGE_SIZE);
  };

  private async load(offset: number, limit: number): Promise<void> {
    const { filter } = this;
    const request = {};
    this.latest = request;
    const changes = await loadLocalAssets({ ...filter, offset, limit }).then(
      ({ ok, items, total, root, error = '' }) => {
        if (this.latest !== request) return {};
        if (!ok) return { root, error, notice: '' };
        this.listed = offset + items.length;
        const shown = this.getState().items;
        const before = offset > 0 ? shown : [];
        // Using an asset moves it to the front, so pages can overlap.
        const known = new Set(before.map(({ id }) => id));
        const latest = [...before, ...items.filter(({ id }) => !known.has(id))];
        // Then no card is rendered again.
        const isUnchanged = latest.length === shown.length && isSameJson(latest, shown);
        return {
          filter,
          items: isUnchanged ? shown : latest,
          total,
          hasMore: this.listed < total,
          root,
          error: '',
          notice: error,
        };
      },
      (failure) => ({ error: failureMessage(failure, '读取本地资产库失败').text }),
    );
    if (this.latest !== request) return;
    this.latest = null;
    this.store.setState(changes);
  }
}
