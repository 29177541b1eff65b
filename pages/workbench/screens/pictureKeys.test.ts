import { expect, test } from 'vitest';
import { initialDesignerState } from '../../ecommerce-set/state/SetDesignerState';
import { setImageKeys } from '../../ecommerce-set/state/setDraft';
import { firstForm } from '../../image/generation/imageForm';
import { imageKey } from '../../image/generation/imageRequest';
import { cloneKey, firstCloneForm } from '../../image/hot-clone/cloneOrder';
import { firstWhiteForm, whiteKeys } from '../../image/white-background/whiteBackgroundOrder';
import { noMaterials } from '../../image/workspace/GenerationOrder';
import { generationKey } from '../../image/workspace/generationRequest';
import { poseRequest } from '../../pose/generation/buildPoseGenerationTask';
import { emptyDraft } from '../../pose/generation/poseGenerationDraft';
import { outfitRequest } from '../../pose/outfit/buildOutfitTaskDraft';
import { initialOutfitState } from '../../pose/outfit/OutfitState';
import { noBinding } from '../../product/batch/BatchForm';
import type { BatchKind } from '../../product/batch/BatchKind';
import { type BatchDraft, firstBatchDraft } from '../../product/batch/batchDraft';
import { keyedBatchLines } from '../../product/batch/batchLineRequest';
import { buyerShowKey, emptyBuyerShowForm } from '../../product/buyer-show/BuyerShowForm';
import { buyerShowRowKey, firstBatchOptions } from '../../product/buyer-show/BuyerShowRow';
import { emptyPackageForm } from '../../product/package/PackageForm';
import { createPictureList } from '../../product/package/packagePictures';
import { emptySkuForm } from '../../product/sku/SkuForm';
import { skuPictures } from '../../product/sku/skuImageRequest';
import { fileAddress, poolAddress, requestKey } from '../../tasks/records/requestKey';

const businessMode = 'domestic';
const photo = new File(['cup'], '杯子.png', { type: 'image/png', lastModified: 1_766_800_000_000 });
const address = fileAddress(photo);

const setReference = {
  ...{ token: '@图片1', label: '商品图1', fileName: photo.name, source: 'upload' as const },
  ...{ id: 'cup', file: address, url: address, preview_url: '', thumbnailUrl: '' },
  role: 'product' as const,
};

const batchLines = (kind: BatchKind, choice: Partial<BatchDraft>) => {
  const files = { files: [photo], shared: noBinding, bindings: {} };
  const draft = { ...firstBatchDraft, ...choice };
  return keyedBatchLines({ businessMode, kind, draft, ...files }, []).map(({ key }) => key);
};

/** The keys that each page gives to a photo and a text, with the settings of a new form otherwise. */
const pages: Record<string, (choice: { model?: 'image_gpt_2_5' }) => string | string[]> = {
  图片生成(choice) {
    const image = { role: 'product', label: '商品图1', insertedToken: '[参考图:商品图1]' };
    const images = [{ ...image, id: 'cup', file: photo, url: '', fileName: photo.name }];
    return imageKey({ form: { ...firstForm, prompt: '夏日海边', ...choice }, images }, businessMode);
  },
  白底图: (choice) => whiteKeys({ ...firstWhiteForm, wish: '保温杯', ...choice }, [photo]),
  一键复刻爆款: (choice) => cloneKey({ ...firstCloneForm, wish: '保留文字', ...choice }, photo, photo),
  商品套图(choice) {
    const state = initialDesignerState('', businessMode);
    const items = state.items.slice(0, 1).map((item) => ({ ...item, prompt: '窗边晨光' }));
    return setImageKeys({ ...state, references: [setReference], items, ...choice });
  },
  SKU图片生成(choice) {
    const files = { productFile: photo, referenceFiles: [photo] };
    return skuPictures({ ...emptySkuForm, businessMode, ...files, ...choice }, [2]).map(({ key }) => key);
  },
  一键商品素材包({ model: engine = emptyPackageForm.engine }) {
    const sku_images = { ...emptyPackageForm.sku_images, enabled: true };
    const list = createPictureList({ ...emptyPackageForm, businessMode, engine, sku_images });
    return list({ id: 'cup', file: photo, name: '杯子' }, 0).map(({ key }) => key);
  },
  详情页批量: ({ model: imageModel = 'image_gpt' }) => batchLines('detail', { imageModel }),
  批量换装(choice) {
    const settings = { ...initialOutfitState.settings, model: 'image_gpt', ...choice } as const;
    const photos = { garment: poolAddress('coat'), model: poolAddress('ann', 'eve') };
    return requestKey((id) => outfitRequest({ id, businessMode, settings, motionHint: '', ...photos }));
  },
  姿势参考生图(choice) {
    const settings = { ...emptyDraft.settings, prompt: '街头', model: 'image_gpt', ...choice } as const;
    const urls = ['ann', 'coat', 'pose'].map((name) => poolAddress(name));
    return requestKey((id) => poseRequest(businessMode, { ...emptyDraft, settings }, id, { urls }));
  },
  海报(choice) {
    const files = { ...noMaterials, product: [photo] };
    const wish = { model: 'image_gpt', prompt: '夏日海边', params: { 输出比例: '1:1' }, ...choice };
    const others = {
      title: '',
      detailCount: 9,
      outputDir: '',
      session: { access_token: '', actor_user_id: 1 },
    };
    const sizes = { aspectRatioSizes: { '1:1': '1024x1024' }, ratioOptions: [] };
    const tier = { value: '1K' as const, label: '', disabled: false, disabledReason: '', ...sizes };
    return generationKey({ businessMode, page: 'poster', ...wish, ...others, files }, tier);
  },
  买家秀生成: () =>
    buyerShowKey({ ...emptyBuyerShowForm, productName: '杯子', productFile: photo }, businessMode),
  买家秀批量() {
    const row = { id: 'cup', productFile: photo, productName: '杯子', category: '家居', scene: '' };
    return buyerShowRowKey(row, firstBatchOptions, businessMode);
  },
  视频批量: () => batchLines('video', { videoScripts: ['镜头环绕商品'] }),
};

/**
 * Stored orders are known by these keys. With another key, finished pictures look new after an update, and those under
 * way are paid for twice. So don't just copy the new keys: a new field at its first value must leave them as they were.
 * Either send it only with another value, or let `comparable` (`requestKey.ts`) leave its first value out.
 */
test('an update leaves the pictures of each page their keys', () => {
  const keys = Object.entries(pages).map(([page, keysOf]) => {
    const bothRoutes = [keysOf({}), keysOf({ model: 'image_gpt_2_5' })].flat();
    return [page, [...new Set(bothRoutes)]];
  });
  expect(Object.fromEntries(keys)).toEqual({
    图片生成: ['v1:1241:a2cad270:2ed89234', 'v1:244:8f6dfed7:242ed5b3'],
    白底图: ['v1:1236:9c3b356:6be38f92', 'v1:292:22f81e21:e6a1c29'],
    一键复刻爆款: ['v1:1240:74b782b2:b4801d0e', 'v1:375:2eb31fa3:810e2359'],
    商品套图: ['v1:1319:94f3d258:6e8dcb62', 'v1:238:1db7a6c2:55d7c5d2'],
    SKU图片生成: ['v1:782:3af6e960:bf1cd2e4', 'v1:399:3ca2ebc1:fa1f25cf'],
    一键商品素材包: [
      ...['v1:3924:eceac193:9e9da1a5', 'v1:137:7d00002:1a76e590'],
      ...['v1:1745:9c4bfe60:5bd27f0e', 'v1:736:e2b36514:a286c26e'],
      ...['v1:1812:a8850e82:be574d2e', 'v1:324:1347e3fa:e6e84eea'],
      ...['v1:736:28fe7f48:f7930eda', 'v1:345:5d2ca290:17d8066e'],
    ],
    详情页批量: ['v1:85:cfe9fc42:1315b1a0', 'v1:85:f9d10c61:8e8e6d6d'],
    批量换装: ['v1:4548:76491f3a:9b5e17f4', 'v1:1375:9a405312:944795bc'],
    姿势参考生图: ['v1:2603:e315d949:5d6320a5', 'v1:745:ba727f65:39ae4307'],
    海报: ['v1:1054:6c185616:ef9f48a8', 'v1:260:a203b2d4:8746763e'],
    买家秀生成: ['v1:917:3583d8d0:e1e393e8'],
    买家秀批量: ['v1:922:5270042c:e37a3b74'],
    视频批量: ['v1:85:ac3f9990:64dddf6'],
  });
});
