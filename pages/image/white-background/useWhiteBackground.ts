import { useCallback, useMemo, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { ImageModelId } from '../../../contracts/values/imageModels';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { initialOutputDir, outputFolderRefusal } from '../../api/outputFolders';
import { isoNow } from '../../base/isoNow';
import { usePictureBatch } from '../../forms/batch/usePictureBatch';
import { useUnfinishedOrder } from '../../forms/batch/useUnfinishedOrder';
import { capabilityObstacle } from '../../forms/capabilityOptions';
import { draftFieldValue, notifyDraftFieldValue } from '../../forms/formDrafts';
import { usePrice } from '../../forms/price/usePrice';
import type { Missing } from '../../forms/useMissingField';
import { ANY_FILE } from '../../tasks/records/requestKey';
import { prepareWhitePhotos, sendWhitePhotos } from './sendWhitePhotos';
import { resolutionForModel } from './whiteBackgroundModels';
import {
  firstWhiteForm,
  type WhiteForm,
  type WhiteOrder,
  whiteKeys,
  whiteRequest,
} from './whiteBackgroundOrder';

export interface WhiteBackgroundOptions {
  businessMode: BusinessMode;
  apiClient: ApiClient;
  session: AccountSession;
}

/** The white-background form and the state of its photos. */
export function useWhiteBackground({ businessMode, apiClient, session }: WhiteBackgroundOptions) {
  const first = { ...firstWhiteForm, businessMode };
  const [form, setForm] = useState<WhiteForm>(() => ({
    ...first,
    wish: draftFieldValue('white', businessMode, 'product_type'),
  }));
  const [photos, setPhotos] = useState<readonly File[]>([]);
  const [outputDir, setOutputDir] = useState(() => initialOutputDir('white', businessMode));

  const isV2 = form.model === 'image_gpt_2_5';
  const keysWith = useCallback((settings: WhiteForm) => whiteKeys(settings, photos), [photos]);
  const keys = useMemo(() => keysWith(form), [keysWith, form]);
  const { remember, offer } = useUnfinishedOrder({
    place: ['white', businessMode],
    first,
    settings: form,
    keysWith,
    takeOver(settings) {
      notifyDraftFieldValue('product_type', settings.wish, { page: 'white', businessMode });
      // Those taken back in part can have a resolution of another model.
      change({ ...settings, resolution: resolutionForModel(settings.model, settings.resolution) });
    },
  });
  const batch = usePictureBatch({
    workflow: { page: 'white', workspace: 'white_bg' },
    businessMode,
    apiClient,
    session,
    sources: photos,
    keys,
    isV2,
    outputDir: outputDir.trim(),
    refusal: outputFolderRefusal(outputDir),
    remember,
    underWay: '这份白底图任务正在处理，结果会自动更新',
  });
  const { capability } = batch;
  const make = (id: string) => whiteRequest({ ...form, wish: '' }, id, ANY_FILE).payload;
  const price = usePrice(apiClient, [{ make, count: batch.count }], batch);

  function change(changes: Partial<WhiteForm>): void {
    batch.formChanged();
    setForm((current) => ({ ...current, ...changes }));
  }
  function missing(): Missing | undefined {
    if (batch.left.length > 0) return undefined;
    if (photos.length === 0) return { text: '请先上传商品图', field: 'photos' };
    return isV2 && !outputDir.trim() ? { text: '请先选择保存目录', field: 'folder' } : undefined;
  }

  return {
    ...batch,
    form,
    outputDir,
    offer,
    price,
    missing: missing(),
    obstacle: batch.obstacle || (isV2 ? capabilityObstacle(capability, form.resolution) : ''),
    choosePhotos(files: readonly File[]) {
      batch.formChanged();
      setPhotos(files);
    },
    removePhoto(photo: File) {
      batch.formChanged();
      setPhotos(photos.filter((file) => file !== photo));
    },
    changeModel: (model: ImageModelId) =>
      change({ model, resolution: resolutionForModel(model, form.resolution, capability) }),
    changeResolution: (resolution: string) => change({ resolution }),
    changeWish: (wish: string) => change({ wish }),
    changeOutputDir(folder: string) {
      batch.formChanged();
      setOutputDir(folder);
    },
    generate() {
      const orderOf = (files: readonly File[]): WhiteOrder => ({
        ...form,
        photos: files,
        outputDir: outputDir.trim(),
        operator: session.actor_user_name || '当前账号',
        orderedAt: isoNow(),
      });
      batch.press({
        legacy: (files) => sendWhitePhotos(apiClient, orderOf(files)),
        v2: (files, say) =>
          prepareWhitePhotos(apiClient, orderOf(files), (count) =>
            say({ text: `正在上传商品图 ${count}/${files.length}`, tone: 'working' }),
          ),
      });
    },
  };
}
