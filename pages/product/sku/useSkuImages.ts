import { useCallback, useMemo, useState } from 'react';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ImageModelId } from '../../../contracts/values/imageModels';
import { initialOutputDir, outputFolderRefusal } from '../../api/outputFolders';
import { usePictureBatch, withNote } from '../../forms/batch/usePictureBatch';
import { useUnfinishedOrder } from '../../forms/batch/useUnfinishedOrder';
import { usePrice } from '../../forms/price/usePrice';
import { picturesFor } from '../../tasks/generation-v2/planOrder';
import { ANY_FILE, storedFile } from '../../tasks/records/requestKey';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import type { Message } from '../../ui/Tone';
import type { ProductPageProps } from '../ProductPageProps';
import {
  emptySkuForm,
  missingSkuField,
  SKU_UNDER_WAY,
  type SkuForm,
  skuFormRefusal,
  skuModelChange,
  skuQuantities,
  skuRatios,
} from './SkuForm';
import { skuRoutes } from './sendSkuImages';
import { skuPictures, skuRequest } from './skuImageRequest';
import { SKU_MAX_REFERENCES, SKU_SIZE_TIER } from './skuPresets';

/** What a restart loses beside the files. The references name the pictures that were ordered with them. */
const settingsOf = ({ productFile, referenceFiles, outputDir, ...settings }: SkuForm) => ({
  ...settings,
  references: referenceFiles.map(storedFile),
});
type Settings = ReturnType<typeof settingsOf>;
const { references: _, ...firstSettings } = settingsOf(emptySkuForm);

const REFERENCES_MISSING: Message = { text: '风格参考图需要重新选择', tone: 'warning' };

/** The form of the SKU page, and what becomes of its requests. */
export function useSkuImages({ businessMode, apiClient, session }: ProductPageProps) {
  const [form, setForm] = useState<SkuForm>(() => ({
    ...emptySkuForm,
    outputDir: initialOutputDir('sku_image', businessMode),
  }));
  const { productFile, referenceFiles } = form;
  const isV2 = form.model === 'image_gpt_2_5';
  const picturesWith = useCallback(
    ({ references, ...settings }: Settings) => {
      const files = { productFile, referenceFiles: references as File[] };
      return skuPictures({ ...settings, ...files, businessMode }, skuQuantities(settings));
    },
    [productFile, businessMode],
  );
  const settings = useMemo(() => settingsOf(form), [form]);
  const pictures = useMemo(() => picturesWith(settings), [picturesWith, settings]);
  const keys = useMemo(() => pictures.map(({ key }) => key), [pictures]);
  const { remember, offer, continued } = useUnfinishedOrder({
    place: ['sku_image', businessMode],
    // Each model brings its own size and ratio.
    first: { ...firstSettings, ...skuModelChange(form.model), model: firstSettings.model },
    settings,
    keysWith: useCallback((then: Settings) => picturesWith(then).map(({ key }) => key), [picturesWith]),
    parts: ['presets', 'hasCustom', 'custom'],
    takeOver({ references: _, ...settings }) {
      // Those taken back in part can have a size or ratio that their older model lacks.
      const { model, aspectRatio } = settings;
      const resolution = model === 'image_gpt' ? SKU_SIZE_TIER : settings.resolution;
      const isOffered = model === 'image_gpt_2_5' || skuRatios(settings, capability).includes(aspectRatio);
      change({ ...settings, resolution, aspectRatio: isOffered ? aspectRatio : '1:1' });
    },
  });
  const batch = usePictureBatch({
    workflow: { page: 'sku_image', workspace: 'image' },
    businessMode,
    apiClient,
    session,
    sources: pictures,
    keys,
    isEmpty: !form.productFile,
    isV2,
    outputDir: form.outputDir.trim(),
    refusal: outputFolderRefusal(form.outputDir),
    remember,
    underWay: SKU_UNDER_WAY,
  });
  const { next, left, capability } = batch;
  // None while all are being made, or once the form was changed under a press.
  const asked = picturesFor(next.asked, pictures, keys);
  const make = (id: string) => skuRequest({ ...form, businessMode }, 1, id, [ANY_FILE]).payload;
  const price = usePrice(apiClient, [{ make, count: batch.count }], { left });

  function submitLabel(): string {
    if (batch.isBusy) return isV2 ? '正在处理原任务' : '生成中';
    if (next.isContinued) return '继续生成';
    return !isV2 && next.isAnew && next.asked.length > 0 ? '重新生成 SKU 图' : '生成 SKU 图';
  }

  function change(changes: Partial<SkuForm>): void {
    batch.formChanged();
    setForm((current) => ({ ...current, ...changes }));
  }
  const refuse = (text: string) => batch.tell({ text, tone: 'warning' });
  const lacksReferences = continued && referenceFiles.length < continued.references.length;
  const unavailable = isV2 && !next.isContinued && !capability.available ? capability.message : '';

  return {
    ...batch,
    form,
    offer,
    message: lacksReferences ? withNote(batch.message, REFERENCES_MISSING) : batch.message,
    price,
    obstacle: batch.obstacle || unavailable,
    missing: left.length > 0 ? undefined : missingSkuField(form),
    submitLabel: submitLabel(),
    /** What the next press makes. */
    quantities:
      left.length > 0
        ? left.map(({ details }) => Number(details?.['SKU 数量']))
        : (asked.length > 0 ? asked : pictures).map(({ quantity }) => quantity),
    change,
    chooseModel: (model: ImageModelId) => change(skuModelChange(model)),
    chooseProduct(files: readonly File[]) {
      const [productFile] = acceptedImageFiles(files);
      if (productFile) change({ productFile });
      else refuse('请上传 JPG、PNG 或 WEBP 商品图');
    },
    /** Without a place the files are appended; with one, the first of them replaces the reference there. */
    chooseReferences(files: readonly File[], place?: number) {
      const room = place === undefined ? SKU_MAX_REFERENCES - referenceFiles.length : 1;
      const taken = acceptedImageFiles(files).slice(0, room);
      if (taken.length === 0) return refuse('参考风格图仅支持 JPG、PNG 或 WEBP，最多 3 张');
      change({ referenceFiles: referenceFiles.toSpliced(place ?? referenceFiles.length, 1, ...taken) });
    },
    generate() {
      batch.press(
        skuRoutes(apiClient, () => {
          const refusal = skuFormRefusal(form, capability);
          if (refusal || !productFile) throw new UserRefusal(refusal || '请先上传商品图');
          return { ...form, productFile, businessMode, operator: session.actor_user_name || '当前账号' };
        }),
      );
    },
  };
}

export type SkuImages = ReturnType<typeof useSkuImages>;
