import type { PlainRecord } from '../../../contracts/values/records';

export type CloudSyncStatus = 'pending' | 'success' | 'failed';

/** One capture of one ranking page. */
export interface LocalHotProductBatch {
  /** Serial number in this library. */
  id: string;
  /** What its products refer to. */
  batch_id: string;
  /** Its id on the service. */
  client_batch_id: string;
  batch_time: string;
  platform: string;
  rank_type: string;
  category: string;
  source_page: string;
  page_url: string;
  /** Products stored now; the three counts after it add up over all saves. */
  item_count: number;
  inserted_count: number;
  duplicate_count: number;
  skipped_count: number;
  created_at: string;
  updated_at: string;
  cloud_sync_status: CloudSyncStatus;
  cloud_message: string;
  cloud_inserted_count: number;
  cloud_duplicate_count: number;
  cloud_skipped_count: number;
  cloud_batch_ids: readonly string[];
  cloud_synced_at?: string;
  /** Serial numbers of the products that were stored, but not yet accepted by the service. */
  cloud_missing_ids?: readonly string[];
  /** Keys of the rows that the user deleted: neither a pull nor a repeated capture brings them back. */
  deleted_keys?: readonly string[];
}

/** One row of a ranking. Its metrics are texts, as the market displayed them. */
export type LocalHotProduct = Readonly<{
  id: string;
  batch_id: string;
  rank: string;
  title: string;
  product_url: string;
  rank_type: string;
  category: string;
  category_path: string;
  brand_type: string;
  first_on_list: boolean;
  first_listed: boolean;
  image_url: string;
  price_range: string;
  shop_name: string;
  gmv_range: string;
  sales_range: string;
  conversion_rate: string;
  extra_metric: string;
  page_url: string;
  source_page: string;
  captured_at: string;
  /** When the row was stored in this library. */
  created_at: string;
  filter_snapshot: PlainRecord;
}>;

export const DEFAULT_PLATFORM = 'douyin_ecommerce';
export const DEFAULT_SOURCE_PAGE = 'douyin_market_product_rank';
