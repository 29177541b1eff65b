import { expect, test } from 'vitest';
import type { PlainRecord } from '../../../contracts/values/records';
import { practicePages } from '../../../tests/practicePages';
import { memoryStorage } from '../../api/testing/openTestPage';
import { uploadFiles } from '../../api/uploads/uploads';
import { cloneRequest, firstCloneForm } from '../../image/hot-clone/cloneOrder';
import { whiteRequest } from '../../image/white-background/whiteBackgroundOrder';
import { ordinaryImageRequest, ordinaryPriceRequest } from '../../pose/ordinaryImageRequest';
import {
  buildBuyerShowTask,
  buyerShowPriceRequest,
  defaultBuyerShowOptions,
} from '../../product/buyer-show/buyerShowTask';
import { emptyPackageForm } from '../../product/package/PackageForm';
import { packageRequest } from '../../product/package/packageRequests';
import { emptySkuForm } from '../../product/sku/SkuForm';
import { skuRequest } from '../../product/sku/skuImageRequest';
import type { RegenerateRequest } from '../../tasks/records/GenerationTask';
import { ANY_FILE } from '../../tasks/records/requestKey';

const practice = practicePages();
const businessMode = 'domestic';
const pose = { model: 'image_gpt_2_5', resolution: '2K', ratio: '3:4' } as const;
const buyerShow = { ...defaultBuyerShowOptions, resolution: '2K' };

type Make = (id: string, url: string) => RegenerateRequest;

/** The order of a page, and what it gives to `usePrice` where that isn't the order with `ANY_FILE`. */
const pages: [page: string, order: Make, priced?: (id: string) => PlainRecord][] = [
  [
    '白底图',
    (id, url) => whiteRequest({ businessMode, model: 'image_vessa2_5', resolution: '4K', wish: '' }, id, url),
  ],
  ['爆款复刻', (id, url) => cloneRequest(firstCloneForm, id, { urls: [url, url], place: 2, count: 3 })],
  ['SKU', (id, url) => skuRequest({ ...emptySkuForm, businessMode }, 3, id, [url, url])],
  [
    '商品素材包',
    (id, url) =>
      packageRequest({ ...emptyPackageForm, businessMode }, { step: 'detail_images', name: '杯子' }, id, {
        product: url,
        references: [],
      }),
  ],
  [
    '批量换装',
    (id, url) => {
      const size = { sizeTier: pose.resolution, aspectRatio: pose.ratio };
      const texts = { prompt: '保留纽扣', urls: [url, url], clientRequestId: id };
      return ordinaryImageRequest(pose.model, { businessMode, ...size, ...texts });
    },
    (id) => ordinaryPriceRequest(businessMode, pose, id),
  ],
  [
    '买家秀',
    (id, url) =>
      buildBuyerShowTask({
        ...buyerShow,
        id,
        page: 'buyer_show',
        businessMode,
        session: {},
        productName: '杯子',
        category: '家居',
        scene: '窗边',
        productUrl: url,
        referenceUrl: url,
        outputDir: '',
      }).regenerateRequest,
    (id) => buyerShowPriceRequest(buyerShow, businessMode, id),
  ],
];

test.each(pages)('%s costs what is quoted before there are photos and texts', async (page, order, priced) => {
  const { api } = practice.openPage(memoryStorage());
  const [url = ''] = await uploadFiles(
    api,
    [new File(['GIF89a'], 'cup.png', { type: 'image/png' })],
    'product',
  );
  const price = priced?.('price') ?? order('price', ANY_FILE).payload;
  const isV2 = price.model === 'image_gpt_2_5';
  const quote = await (isV2
    ? api.quoteGenerationV2({ ...price, client_request_id: undefined })
    : api.quoteGeneration(price));
  const { payload } = order(`order-${page.length}`, url);
  await (isV2 ? api.submitGenerationV2(payload) : api.submitGeneration(payload));
  expect((await practice.submissions()).cost).toBe(quote.estimated_points);
});
