import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { initialOutputDir, outputFolderRefusal } from '../../api/outputFolders';
import { usePictureBatch, withNote } from '../../forms/batch/usePictureBatch';
import { useUnfinishedOrder } from '../../forms/batch/useUnfinishedOrder';
import { usePrice } from '../../forms/price/usePrice';
import type { Missing } from '../../forms/useMissingField';
import { isOfPage } from '../../tasks/records/generationTaskStore';
import { useTasks } from '../../tasks/records/useTasks';
import { LegacyVideoRecovery } from '../../tasks/recovery/LegacyVideoRecovery';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { type Message, noMessage } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';
import {
  type BatchForm,
  newBatchForm,
  noBinding,
  usesTemplates,
  usesVessa35,
  withoutFile,
} from './BatchForm';
import { type BatchKind, batchMaterialLabel } from './BatchKind';
import { type BatchDraft, firstBatchDraft, readBatchDraft, writeBatchDraft } from './batchDraft';
import { isLegacyBatchLine } from './batchGroups';
import { anyFile, batchLineRequest, type KeyedLine, keyedBatchLines } from './batchLineRequest';
import { batchRoutes } from './batchRoutes';
import {
  type BatchSettings,
  batchSettings,
  firstMotherImage,
  keysWithSettings,
  lacksMaterials,
  orderedMaterials,
} from './batchSettings';
import { motherImageChoice, prepareDetailCollage } from './buildDetailGpt25Lines';
import { useBatchTable } from './useBatchTable';
import { useBatchVideoModels } from './useBatchVideoModels';
import { useTickedTemplates } from './useTickedTemplates';

export interface BatchPageOptions {
  businessMode: BusinessMode;
  apiClient: ApiClient;
  session: AccountSession;
  /** Fixes the kind and hides its controls. */
  fixedTaskType?: BatchKind;
}

const MATERIALS_MISSING: Message = { text: '辅助素材需要重新添加', tone: 'warning' };

const noTemplates: readonly SavedTemplate[] = [];
const noLines: readonly KeyedLine[] = [];
const noKeys = (): string[] => [];
const noForm = { sources: noLines, keys: [] as string[], isV2: false, outputDir: '' };

export type BatchPageState = ReturnType<typeof useBatchPage>;

export function useBatchPage({ businessMode, apiClient, session, fixedTaskType }: BatchPageOptions) {
  const [form, setForm] = useState(() => newBatchForm(businessMode, fixedTaskType ?? 'detail'));
  /** Of the other kind, since the page has last shown it. */
  const otherForm = useRef<BatchForm>(undefined);
  const [saveFolder, setSaveFolder] = useState('');
  const { kind, draft, files, shared, bindings } = form;
  const { matchMode } = draft;

  /** The settings are those of an order. */
  const [hasBegun, setHasBegun] = useState(false);
  const isOrdered = kind === 'detail' && hasBegun && files.length > 0;
  const templates = useTickedTemplates(businessMode, isOrdered);
  const videoModels = useBatchVideoModels(apiClient, session.access_token, kind === 'video');

  useEffect(() => {
    // Image lines too: the app-wide recovery takes only twenty of them each half minute.
    const recovery = new LegacyVideoRecovery(apiClient, session.actor_user_id, isLegacyBatchLine);
    recovery.start();
    return () => recovery.stop();
  }, [apiClient, session.actor_user_id]);

  const isV2 = usesVessa35(form);
  const used = usesTemplates(form) ? templates.ticked : noTemplates;
  const lines = useMemo(() => keyedBatchLines(form, used), [form, used]);
  const keys = useMemo(() => lines.map(({ key }) => key), [lines]);

  const keysWith = useCallback(
    (settings: BatchSettings) => {
      const draft = { ...firstBatchDraft, matchMode };
      return keysWithSettings(
        { businessMode, kind, draft, files, shared, bindings },
        settings,
        templates.all,
      );
    },
    [businessMode, kind, files, shared, bindings, matchMode, templates.all],
  );
  const order = {
    place: ['batch', businessMode],
    first: batchSettings({ kind, draft: firstBatchDraft }, templates.first),
    settings: batchSettings(form, templates.ids),
    takeOver({ templates: ids, materials: _, ...changes }: BatchSettings) {
      if (ids) templates.choose(ids);
      setHasBegun(true);
      applyDraft(changes);
    },
    // Other materials make other pages of the same photos.
    parts: ['templates', 'materials'],
    // With the materials that the form had then.
    unsentWith: (settings: BatchSettings) =>
      keysWithSettings({ ...form, shared: noBinding, bindings: {} }, settings, templates.all),
    unit: '条线路',
  } as const;
  // What one kind has ordered or taken over leaves the other's form alone.
  const orders = {
    detail: useUnfinishedOrder({ ...order, keysWith: kind === 'detail' ? keysWith : noKeys }),
    video: useUnfinishedOrder({ ...order, keysWith: kind === 'video' ? keysWith : noKeys }),
  };
  const { remember, offer, continued } = orders[kind];

  const outputDir = draft.outputDir.trim() || initialOutputDir('batch', businessMode);
  const filled = {
    sources: lines,
    keys,
    isV2,
    outputDir,
    refusal: session.access_token ? outputFolderRefusal(outputDir) : '请先登录账号后再提交任务',
    remember: () => remember({ ...order.settings, materials: orderedMaterials(form) }),
  };
  const common = {
    workflow: { page: 'batch', workspace: 'detail' },
    businessMode,
    apiClient,
    session,
    prepareResult: prepareDetailCollage,
    unit: '条线路',
    underWay: '这些线路正在处理，结果会自动更新',
  } as const;
  // Each kind has presses of its own: an order of detail pages goes on while the page shows videos.
  const batches = {
    detail: usePictureBatch({
      ...common,
      ...(kind === 'detail' ? filled : noForm),
      // The page for videos alone shares the journal.
      hasRunner: fixedTaskType !== 'video',
    }),
    video: usePictureBatch({ ...common, ...(kind === 'video' ? filled : noForm), hasRunner: false }),
  };
  const batch = batches[kind];
  const { capability } = batches.detail;
  const mother = motherImageChoice(capability, draft);
  const tasks = useTasks((all) => all.filter(isOfPage('batch', businessMode)));
  const table = useBatchTable({
    form,
    lines: batch.pictures,
    tasks,
    templateCount: templates.ticked.length,
  });

  function edit(change: (form: BatchForm) => BatchForm): void {
    batch.formChanged();
    setForm(change);
  }
  const applyDraft = (changes: Partial<BatchDraft>) =>
    edit((current) => ({ ...current, draft: { ...current.draft, ...changes } }));
  /** Only what the user enters outlasts a sign-in: an order's settings come back with its photos. */
  function changeDraft(changes: Partial<BatchDraft>): void {
    writeBatchDraft(businessMode, kind, { ...readBatchDraft(businessMode, kind), ...changes });
    applyDraft(changes);
  }

  // Lines differ only in their photos and texts.
  const [keyed] = lines;
  const make = (id: string) =>
    keyed ? batchLineRequest(form, used, { ...keyed.line, script: '视频' }, id, anyFile).payload : {};
  const price = usePrice(apiClient, [{ make, count: batch.count }], {
    left: batch.left,
    wallet: kind === 'video' ? 'video' : 'image',
  });

  // Who has ordered the lines without them doesn't want them.
  const hasNew = batch.pictures.some(({ task }) => !task);
  const isIncomplete = hasNew && continued !== undefined && lacksMaterials(form, continued);
  const isContinuing = batch.left.length > 0;
  function missing(): Missing | undefined {
    if (isContinuing) return undefined;
    if (files.length === 0) return { text: `请先上传${batchMaterialLabel[kind]}`, field: 'photos' };
    if (lines.length === 0) return { text: '请先填写至少一个视频脚本文案', field: 'script' };
    return isV2 && !draft.outputDir.trim() ? { text: '请先选择输出目录', field: 'folder' } : undefined;
  }

  const usesRunner = isV2 || isContinuing;
  const videoObstacle = kind === 'video' ? videoModels.message : '';
  return {
    form,
    templates,
    table,
    videoModels,
    capability,
    mother,
    offer,
    /** Of the last order, until another one is chosen. */
    saveFolder: saveFolder === outputDir ? saveFolder : '',
    pending: batch.pending,
    cancelUnsent: batch.cancelUnsent,
    message: isIncomplete ? withNote(batch.message, MATERIALS_MISSING) : batch.message,
    isBusy: batch.isBusy,
    startLabel: usesRunner ? batch.submitLabel : '开始批量生成',
    busyLabel: usesRunner ? '处理中' : '批量生成中',
    /** Why no run can start; empty when one can. */
    obstacle: (isV2 ? mother.blockMessage : videoObstacle) || batch.obstacle,
    lineCount: lines.length,
    price,
    missing: missing(),

    changeDraft,
    changeMaterials: edit,
    removePhoto: useHandler((photo: File) => edit((current) => withoutFile(current, photo))),
    changeImageModel: (imageModel: string) => changeDraft({ imageModel, ...firstMotherImage }),
    changeKind(next: BatchKind) {
      if (next === kind) return;
      const known = otherForm.current ?? newBatchForm(businessMode, next);
      otherForm.current = form;
      // The host's default folder is known only to the field, which proposes it once.
      setForm({ ...known, draft: { ...known.draft, outputDir: known.draft.outputDir || draft.outputDir } });
      setSaveFolder('');
      batch.tell(noMessage);
    },
    start() {
      setHasBegun(true);
      const order = { ...form, draft: { ...draft, outputDir } };
      const routes = batchRoutes(apiClient, session, order, used);
      batch.press({
        ...routes,
        legacy(asked, say) {
          setSaveFolder(outputDir);
          return routes.legacy(asked, say);
        },
      });
    },
  };
}
