import { useEffect, useMemo, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { initialOutputDir, outputFolderRefusal } from '../../api/outputFolders';
import { noteEntered, SETTINGS_RESTORED, unfinishedSettings } from '../../forms/batch/oldLastPress';
import { usePictureBatch } from '../../forms/batch/usePictureBatch';
import { usePrice } from '../../forms/price/usePrice';
import type { Missing } from '../../forms/useMissingField';
import { isOfPage } from '../../tasks/records/generationTaskStore';
import { ANY_FILE } from '../../tasks/records/requestKey';
import { useTasks } from '../../tasks/records/useTasks';
import { LegacyVideoRecovery } from '../../tasks/recovery/LegacyVideoRecovery';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { noMessage } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';
import { type BatchForm, newBatchForm, usesTemplates, usesVessa35, withoutFile } from './BatchForm';
import { type BatchKind, batchMaterialLabel } from './BatchKind';
import { type BatchDraft, writeBatchDraft } from './batchDraft';
import { isLegacyBatchLine } from './batchGroups';
import { batchLineRequest, type KeyedLine, keyedBatchLines } from './batchLineRequest';
import { batchRoutes } from './batchRoutes';
import { batchSettings, firstMotherImage, keysWithSettings, withBatchSettings } from './batchSettings';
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

const noTemplates: readonly SavedTemplate[] = [];
const noLines: readonly KeyedLine[] = [];
const noForm = { sources: noLines, keys: [] as string[], isV2: false, outputDir: '' };

const pricedFiles = { main: ANY_FILE, model: [], scene: [] };

export type BatchPageState = ReturnType<typeof useBatchPage>;

export function useBatchPage({ businessMode, apiClient, session, fixedTaskType }: BatchPageOptions) {
  const [form, setForm] = useState(() => newBatchForm(businessMode, fixedTaskType ?? 'detail'));
  const [saveFolder, setSaveFolder] = useState('');
  const { kind, draft } = form;

  /** The settings are those of an order. */
  const [hasBegun, setHasBegun] = useState(false);
  const isOrdered = hasBegun && form.files.length > 0;
  const templates = useTickedTemplates(kind, businessMode, isOrdered);
  const videoModels = useBatchVideoModels(apiClient, session.access_token, kind === 'video');

  useEffect(() => writeBatchDraft(businessMode, kind, draft), [businessMode, kind, draft]);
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
  const outputDir = draft.outputDir.trim() || initialOutputDir('batch', businessMode);
  const filled = {
    sources: lines,
    keys,
    isV2,
    outputDir,
    refusal: session.access_token ? outputFolderRefusal(outputDir) : '请先登录账号后再提交任务',
    settings: batchSettings(form, templates.ticked),
  };
  const shared = {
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
      ...shared,
      ...(kind === 'detail' ? filled : noForm),
      // The page for videos alone shares the journal.
      hasRunner: fixedTaskType !== 'video',
    }),
    video: usePictureBatch({ ...shared, ...(kind === 'video' ? filled : noForm), hasRunner: false }),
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
  function changeDraft(changes: Partial<BatchDraft>): void {
    noteEntered(['batch', businessMode], changes);
    edit((current) => withBatchSettings(current, changes));
  }

  /** After a restart, photos of an unfinished order come back without the settings that it was given. */
  function restoreSettings(next: BatchForm): void {
    const restored = unfinishedSettings(
      ['batch', businessMode],
      batchSettings(next, templates.ticked),
      (settings) => keysWithSettings(next, settings, templates.all),
    );
    if (!restored) return;
    setForm((current) => withBatchSettings(current, restored));
    if (restored.templates) templates.choose(restored.templates);
    setHasBegun(true);
    batch.tell(SETTINGS_RESTORED);
  }

  // Lines differ only in their photos and texts.
  const [first] = lines;
  const make = (id: string) =>
    first ? batchLineRequest(form, used, { ...first.line, script: '视频' }, id, pricedFiles).payload : {};
  const price = usePrice(apiClient, [{ make, count: batch.count }], {
    left: batch.left,
    wallet: kind === 'video' ? 'video' : 'image',
  });

  const isContinuing = batch.left.length > 0;
  function missing(): Missing | undefined {
    if (isContinuing) return undefined;
    if (form.files.length === 0) return { text: `请先上传${batchMaterialLabel[kind]}`, field: 'photos' };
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
    saveFolder,
    pending: batch.pending,
    cancelUnsent: batch.cancelUnsent,
    message: batch.message,
    isBusy: batch.isBusy,
    startLabel: usesRunner ? batch.submitLabel : '开始批量生成',
    busyLabel: usesRunner ? '处理中' : '批量生成中',
    /** Why no run can start; empty when one can. */
    obstacle: (isV2 ? mother.blockMessage : videoObstacle) || batch.obstacle,
    lineCount: lines.length,
    price,
    missing: missing(),

    changeDraft,
    changeMaterials(change: (form: BatchForm) => BatchForm) {
      edit(change);
      restoreSettings(change(form));
    },
    removePhoto: useHandler((photo: File) => edit((current) => withoutFile(current, photo))),
    changeImageModel(imageModel: string) {
      changeDraft({ imageModel });
      if (imageModel === 'image_gpt_2_5') edit((current) => withBatchSettings(current, firstMotherImage));
    },
    changeKind(next: BatchKind) {
      if (next === kind) return;
      const fresh = newBatchForm(businessMode, next);
      // The host's default folder is known only to the field, which proposes it once.
      setForm({ ...fresh, draft: { ...fresh.draft, outputDir: fresh.draft.outputDir || draft.outputDir } });
      setSaveFolder('');
      setHasBegun(false);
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
          setForm((current) => ({ ...current, draft: { ...current.draft, outputDir } }));
          return routes.legacy(asked, say);
        },
      });
    },
  };
}
