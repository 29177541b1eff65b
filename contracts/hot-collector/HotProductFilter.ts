/** What every list, clear, pull and export request starts from. */
export interface HotProductFilter {
  /** "today", "yesterday", "7d", "30d" or "custom". */
  timeRange?: string;
  /** YYYY-MM-DD. */
  startDate?: string;
  endDate?: string;
  categories?: readonly string[];
  /** Used only when `categories` has no entry. */
  category?: string;
  rankType?: string;
  /** "true", "false", or empty for both. */
  firstOnList?: string;
  keyword?: string;
  shopKeyword?: string;
  batchId?: string;
  /** Only for clearing the local library: products from this serial number on stay. */
  beforeId?: string;
  sortBy?: string;
  sortOrder?: string;
  /** From 1. */
  page?: number;
  limit?: number;
}

/** The query parameters of a filter, without paging. Some travel under two names, as services differ. */
export function hotProductFilterParams(filter: HotProductFilter): [string, string][] {
  const categories = (filter.categories ?? []).map((category) => category.trim()).filter(Boolean);
  const params: [string, string | undefined][] = [
    ['time_range', filter.timeRange],
    ['start_date', filter.startDate],
    ['end_date', filter.endDate],
    ['categories', categories.length > 1 ? categories.join(',') : ''],
    ...(categories.length > 0 ? categories : [filter.category]).map(
      (category): [string, string | undefined] => ['category', category],
    ),
    ['rank_type', filter.rankType],
    ['first_on_list', filter.firstOnList],
    ['keyword', filter.keyword],
    ['q', filter.keyword],
    ['shop_keyword', filter.shopKeyword],
    ['batch_id', filter.batchId],
    ['before_id', filter.beforeId],
    ['sort_by', filter.sortBy],
    ['sort', filter.sortBy],
    ['sort_order', filter.sortOrder],
    ['order', filter.sortOrder],
  ];
  return params.filter((param): param is [string, string] => Boolean(param[1]));
}
