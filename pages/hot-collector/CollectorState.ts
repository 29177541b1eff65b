import type { HotCollectorBridgeState } from '../../contracts/bridge/hotCollectorChannels';
import type { HotProductFilter } from '../../contracts/hot-collector/HotProductFilter';
import { localIsoWithOffset } from '../../contracts/values/stamps';
import { type Message, noMessage } from '../ui/Tone';
import type { Facets } from './readLibrary';
import type { HotProduct } from './records/HotProduct';
import type { HotProductBatch } from './records/HotProductBatch';

export type CollectorFilter = Required<Omit<HotProductFilter, 'category' | 'beforeId' | 'page' | 'limit'>>;

export interface CollectorState {
  /** As entered; the list follows at the next load. */
  filter: CollectorFilter;
  page: number;
  total: number;
  products: HotProduct[];
  batches: HotProductBatch[];
  facets: Facets;
  drawerProduct: HotProduct | null;
  status: Message;
  /** Loads and actions that are running. */
  running: number;
  loadFailed: boolean;
  /** A failed pull is `due` again. */
  pull: 'due' | 'running' | 'done';
  bridge: HotCollectorBridgeState | null;
}

export const todayText = (): string => localIsoWithOffset().slice(0, 10);

export function initialCollectorState(): CollectorState {
  return {
    filter: {
      timeRange: '7d',
      startDate: todayText(),
      endDate: todayText(),
      categories: [],
      rankType: '',
      firstOnList: '',
      keyword: '',
      shopKeyword: '',
      batchId: '',
      sortBy: 'captured_at',
      sortOrder: 'desc',
    },
    page: 1,
    total: 0,
    products: [],
    batches: [],
    facets: { categories: [], rankTypes: [] },
    drawerProduct: null,
    status: noMessage,
    running: 0,
    loadFailed: false,
    pull: 'due',
    bridge: null,
  };
}

export function currentQuery({ filter }: CollectorState): HotProductFilter {
  const { startDate, endDate, ...undated } = filter;
  return filter.timeRange === 'custom' ? filter : undated;
}

export const selectedBatch = ({ batches, filter }: CollectorState): HotProductBatch | undefined =>
  batches.find((batch) => batch.id === filter.batchId);
