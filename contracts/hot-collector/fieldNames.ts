/** The names under which a product's fields arrive from the extension and the service, most preferred first. */
export const HOT_PRODUCT_FIELD_NAMES = {
  productUrl: ['product_url', 'productUrl', 'url', '商品链接', '链接'],
  imageUrl: [
    'image_url',
    'imageUrl',
    'thumbnail_url',
    'thumbnailUrl',
    'thumb',
    'cover',
    '缩略图链接',
    '图片链接',
  ],
  rank: ['rank', 'ranking', '榜单排名', '排名'],
  title: ['title', 'product_title', 'productTitle', '商品标题', '商品名'],
  shopName: ['shop_name', 'shopName', 'store_name', 'storeName', '店铺名', '店铺'],
  priceRange: ['price_range', 'priceRange', 'price', '价格带', '价格'],
  gmvRange: ['gmv_range', 'gmvRange', 'gmv', '成交金额区间', '成交金额'],
  salesRange: ['sales_range', 'salesRange', 'sales', '销量区间', '销量'],
  conversionRate: ['conversion_rate', 'conversionRate', '转化率'],
  category: ['category', 'category_path', 'categoryPath', '品类', '类目'],
  rankType: ['rank_type', 'rankType', '榜单类型', '榜单'],
  firstOnList: [
    'first_on_list',
    'firstOnList',
    'first_listed',
    'firstListed',
    'is_first',
    'isFirst',
    '首次上榜',
    '是否首次上榜',
  ],
  capturedAt: ['captured_at', 'capturedAt', 'created_at', 'createdAt', '采集时间'],
  platform: ['platform', 'source_platform', 'sourcePlatform', '平台'],
  clientBatchId: ['client_batch_id', 'clientBatchId', 'batch_id', 'batchId', 'id'],
  total: ['total', 'count', 'total_count', 'totalCount'],
} as const;

/** The lower-case texts that mean "new on the ranking". */
export const FIRST_ON_LIST_WORDS: readonly string[] = ['1', 'true', 'yes', 'y', '是', '首次', '首次上榜'];
