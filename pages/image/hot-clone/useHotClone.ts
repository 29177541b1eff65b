import { useCallback, useMemo, useState } from 'react';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { validateImageModelSelection } from '../../../contracts/values/imageModels';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { selectFolder } from '../../api/selectFolder';
import { isoNow } from '../../base/isoNow';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { usePictureBatch } from '../../forms/batch/usePictureBatch';
import { useUnfinishedOrder } from '../../forms/batch/useUnfinishedOrder';
import { capabilityObstacle } from '../../forms/capabilityOptions';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import { tokenOf } from '../../forms/composer/referenceTokens';
import { draftFieldValue, saveFormDraftField } from '../../forms/formDrafts';
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { usePrice } from '../../forms/price/usePrice';
import type { Missing } from '../../forms/useMissingField';
import { ANY_FILE } from '../../tasks/records/requestKey';
import { useHandler } from '../../ui/useHandler';
import {
  type CloneForm,
  type CloneOrder,
  cloneKey,
  cloneRequest,
  firstCloneForm,
  LEGACY_RATIOS,
} from './cloneOrder';
import { cloneFiles } from './cloneRoles';
import { prepareClones, sendClones } from './sendClones';

export interface HotCloneOptions {
  title: string;
  businessMode: BusinessMode;
  apiClient: ApiClient;
  session: AccountSession;
}

const NO_PRODUCT = '请先上传你自己的商品或服装图片';

/** Those of which the form makes copies. */
const copiedReferences = ({ mode }: CloneForm, references: readonly File[]): readonly File[] =>
  mode === 'single' ? references.slice(0, 1) : references;

/** The hot-clone form and the state of its pictures. */
export function useHotClone({ title, businessMode, apiClient, session }: HotCloneOptions) {
  const first = { ...firstCloneForm, businessMode };
  const [form, setForm] = useState<CloneForm>(() => ({
    ...first,
    wish: draftFieldValue('hot_clone', businessMode, 'prompt'),
  }));
  const [images, setImages] = useState<readonly ComposerImageRef[]>([]);
  const [outputDir, setOutputDir] = useToolOutputDir('hot_clone', businessMode);

  const { product, references: uploaded } = useMemo(() => cloneFiles(images), [images]);
  const references = useMemo(() => copiedReferences(form, uploaded), [form, uploaded]);
  const keysWith = useCallback(
    (settings: CloneForm) =>
      copiedReferences(settings, uploaded).map((file) => cloneKey(settings, product, file)),
    [product, uploaded],
  );
  const keys = useMemo(() => keysWith(form), [keysWith, form]);
  const { remember, offer } = useUnfinishedOrder({
    place: ['hot_clone', businessMode],
    first,
    settings: form,
    keysWith,
    parts: ['mode'],
    takeOver: change,
  });
  const isV2 = form.model === 'image_gpt_2_5';
  const batch = usePictureBatch({
    workflow: { page: 'hot_clone', workspace: 'poster' },
    businessMode,
    apiClient,
    session,
    sources: references,
    keys,
    isV2,
    outputDir: outputDir.trim(),
    remember,
    underWay: '这份复刻任务正在处理，结果会自动更新',
  });
  const { capability } = batch;
  const selection = validateImageModelSelection(form.model, isV2 ? form : { ...form, resolution: '1K' });
  const priced = { urls: [ANY_FILE, ANY_FILE], place: 1, count: 1 } as const;
  const make = (id: string) => cloneRequest({ ...form, wish: '' }, id, priced).payload;
  const price = usePrice(apiClient, [{ make, count: selection.ok ? batch.count : 0 }], batch);

  function change(changes: Partial<CloneForm>): void {
    batch.formChanged();
    setForm((current) => {
      const next = { ...current, ...changes };
      const isOffered = next.model !== 'image_gpt' || LEGACY_RATIOS.includes(next.ratio);
      return isOffered ? next : { ...next, ratio: '1:1' };
    });
  }
  /** What is still missing or won't be used, shown before the first click. */
  function hint(): string {
    if (references.length === 0) return '';
    if (!product) return batch.message.text ? '' : '还差一张：第 2 张请上传自有商品图';
    if (references.length < uploaded.length) return '只使用参考图1，其他参考图不会使用';
    const isNamed = images.some((image) => image.role === 'reference' && form.wish.includes(tokenOf(image)));
    return references.length > 1 && isNamed ? '每张图只使用自己的参考图，其他的不会使用' : '';
  }
  function missing(): Missing | undefined {
    if (references.length === 0) return { text: '请先上传想参考的爆款图片', field: 'images' };
    if (!product) return { text: NO_PRODUCT, field: 'images' };
    return isV2 && !outputDir.trim() ? { text: '请先选择保存目录', field: 'folder' } : undefined;
  }

  return {
    ...batch,
    form,
    outputDir,
    offer,
    price,
    missing: missing(),
    hint: hint(),
    /** At least one, also before there is a reference. */
    count: Math.max(1, batch.count),
    error: selection.ok ? '' : selection.error,
    obstacle: batch.obstacle || (isV2 ? capabilityObstacle(capability, form.resolution) : ''),
    change,
    /** What is typed outlasts a sign-in. */
    changeWish(wish: string) {
      saveFormDraftField('hot_clone', businessMode, 'prompt', wish);
      change({ wish });
    },
    /** The composer also reports its pictures on mount. */
    changeImages: useHandler((list: readonly ComposerImageRef[]) => {
      if (list === images || list.length + images.length === 0) return;
      batch.formChanged();
      setImages(list);
    }),
    async chooseFolder() {
      const isCurrent = makeScopeGuard();
      const chosen = await selectFolder(outputDir);
      if (!chosen || !isCurrent()) return;
      batch.formChanged();
      setOutputDir(chosen);
    },
    generate() {
      const orderOf = (files: readonly File[]): CloneOrder => {
        if (!product) throw new UserRefusal(NO_PRODUCT);
        return {
          ...form,
          title,
          product,
          references: files,
          outputDir: outputDir.trim(),
          operator: session.actor_user_name || '当前账号',
          orderedAt: isoNow(),
        };
      };
      batch.press({
        legacy: (files) => sendClones(apiClient, orderOf(files)),
        v2: (files) => prepareClones(apiClient, orderOf(files)),
      });
    },
  };
}
