import { useEffect, useMemo, useRef, useState } from 'react';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { usePrice } from '../../forms/price/usePrice';
import type { Missing } from '../../forms/useMissingField';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import {
  nothingAsked,
  notUnderWay,
  type OrderPlan,
  picturesFor,
  planOrder,
} from '../../tasks/generation-v2/planOrder';
import { useGenerationV2Workflow } from '../../tasks/generation-v2/useGenerationV2Workflow';
import { refusalOfAll } from '../../tasks/legacy/settleLegacyTask';
import { isOfPage, pageHistory } from '../../tasks/records/generationTaskStore';
import { ANY_FILE } from '../../tasks/records/requestKey';
import { useTasks } from '../../tasks/records/useTasks';
import { LegacyVideoRecovery } from '../../tasks/recovery/LegacyVideoRecovery';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { type Message, noMessage } from '../../ui/Tone';
import { usePaidPress } from '../layout/usePaidPress';
import { type BatchForm, newBatchForm, usesVessa35 } from './BatchForm';
import { type BatchKind, batchMaterialLabel } from './BatchKind';
import { type BatchDraft, writeBatchDraft } from './batchDraft';
import { isLegacyBatchLine } from './batchGroups';
import { batchLineKeys, batchLineRequest } from './batchLineRequest';
import type { AskedLine } from './batchLineTask';
import {
  buildDetailGpt25Lines,
  detailGpt25Refusal,
  motherImageChoice,
  prepareDetailCollage,
} from './buildDetailGpt25Lines';
import { planBatchLines } from './planBatchLines';
import { startBatchRun } from './startBatchRun';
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
const noRequests: readonly PendingImageRequest[] = [];

const pricedFiles = { main: ANY_FILE, model: [], scene: [] };

const BATCH_UNDER_WAY = '这些线路正在处理，结果会自动更新';

function noteOf({ asked, isAnew, isLost, isUnderWay, note }: OrderPlan, lineCount: number): string {
  if (isUnderWay || isLost || !note) return note;
  return isAnew
    ? '这些线路已生成过，再次生成会重新扣点'
    : `本次只生成 ${asked.length} 条线路，其余 ${lineCount - asked.length} 条不重复生成`;
}

export type BatchPageState = ReturnType<typeof useBatchPage>;

export function useBatchPage({ businessMode, apiClient, session, fixedTaskType }: BatchPageOptions) {
  const [form, setForm] = useState(() => newBatchForm(businessMode, fixedTaskType ?? 'detail'));
  const [saveFolder, setSaveFolder] = useState('');
  const [message, setMessage] = useState<Message>(noMessage);
  const { kind, draft } = form;
  const presses = { detail: usePaidPress(), video: usePaidPress() };
  const [isStarting, press] = presses[kind];

  const [hasBegun, setHasBegun] = useState(false);
  const templates = useTickedTemplates(kind, businessMode, hasBegun && form.files.length > 0);
  const videoModels = useBatchVideoModels(apiClient, session.access_token, kind === 'video');
  const draftRevisionRef = useRef(0);
  const runner = useGenerationV2Workflow({
    apiClient,
    session,
    businessMode,
    pendingWorkflow: { page: 'batch', workspace: 'detail' },
    // An order of detail pages goes on while the page shows videos. The page for videos alone shares its journal.
    enabled: fixedTaskType !== 'video',
    draftRevisionRef,
    prepareResult: prepareDetailCollage,
  });

  useEffect(() => writeBatchDraft(businessMode, kind, draft), [businessMode, kind, draft]);
  useEffect(() => {
    // Image lines too: the app-wide recovery takes only twenty of them each half minute.
    const recovery = new LegacyVideoRecovery(apiClient, session.actor_user_id, isLegacyBatchLine);
    recovery.start();
    return () => recovery.stop();
  }, [apiClient, session.actor_user_id]);

  const isV2 = usesVessa35(form);
  const mother = motherImageChoice(runner.capability, draft);
  // Videos and Vessa 3.5 use no templates.
  const used = kind === 'detail' && !isV2 ? templates.ticked : noTemplates;
  const lines = useMemo(() => planBatchLines(form, used), [form, used]);
  const keys = useMemo(() => batchLineKeys(form, used, lines), [form, used, lines]);
  const tasks = useTasks((all) => all.filter(isOfPage('batch', businessMode)));
  // Requests that wait to be sent are those of detail pages.
  const pending = kind === 'detail' ? runner.pending : noRequests;
  const isEmpty = kind === 'detail' && form.files.length === 0;
  const plan = useMemo(
    () => planOrder(keys, pending, pageHistory('batch', businessMode, tasks), isEmpty),
    [keys, pending, businessMode, tasks, isEmpty],
  );
  const table = useBatchTable({ form, lines, plan, tasks, templateCount: templates.ticked.length });

  function edit(change: (form: BatchForm) => BatchForm): void {
    if (kind === 'detail') runner.invalidateQuote();
    setMessage(noMessage);
    setForm(change);
  }
  const changeDraft = (changes: Partial<BatchDraft>) =>
    edit((current) => ({ ...current, draft: { ...current.draft, ...changes } }));

  const askedLines = (asked: readonly string[]): AskedLine[] =>
    picturesFor(
      asked,
      lines.map((line, place) => ({ line, place, key: keys[place] ?? '' })),
      keys,
    );

  // Lines differ only in their photos and texts.
  const [line] = lines;
  const price = usePrice(
    apiClient,
    line
      ? [
          {
            make: (id) => batchLineRequest(form, used, { ...line, script: '视频' }, id, pricedFiles).payload,
            count: plan.asked.length,
          },
        ]
      : [],
    { left: plan.left, wallet: kind === 'video' ? 'video' : 'image' },
  );

  function missing(): Missing | undefined {
    if (plan.left.length > 0) return undefined;
    if (form.files.length === 0) return { text: `请先上传${batchMaterialLabel[kind]}`, field: 'photos' };
    if (lines.length === 0) return { text: '请先填写至少一个视频脚本文案', field: 'script' };
    return isV2 && !draft.outputDir.trim() ? { text: '请先选择输出目录', field: 'folder' } : undefined;
  }

  async function startV2(): Promise<void> {
    const refusal = detailGpt25Refusal(session, form, runner.capability);
    if (refusal) throw new UserRefusal(refusal);
    const build = (asked: readonly string[]) =>
      buildDetailGpt25Lines(apiClient, session, form, askedLines(asked));
    await runner.beginQuote(build, { asked: plan.asked, outputDir: draft.outputDir.trim() });
  }

  async function startLegacy(): Promise<void> {
    const history = pageHistory('batch', businessMode);
    const asked = notUnderWay(plan.asked, [], history);
    if (asked.length === 0 && plan.asked.length > 0)
      throw new UserRefusal(nothingAsked(plan.asked, [], history, BATCH_UNDER_WAY), { reason: 'repeated' });
    const run = startBatchRun(apiClient, session, form, used, askedLines(asked));
    setSaveFolder(run.outputDir);
    changeDraft({ outputDir: run.outputDir });
    setMessage(refusalOfAll(await run.submitted));
  }

  const { left } = plan;
  const usesRunner = isV2 || left.length > 0;
  const v2Label = plan.isContinued ? '继续生成' : '开始生成';
  const videoObstacle = kind === 'video' ? videoModels.message : '';
  return {
    form,
    templates,
    table,
    videoModels,
    runner,
    pending,
    mother,
    saveFolder,
    message: usesRunner && !message.text ? runner.message : message,
    isBusy: isStarting || (usesRunner && runner.busy),
    startLabel: usesRunner ? v2Label : '开始批量生成',
    busyLabel: usesRunner ? '处理中' : '批量生成中',
    /** Why no run can start; empty when one can. */
    obstacle:
      (isV2 ? mother.blockMessage : videoObstacle) || (plan.isUnderWay ? plan.note || BATCH_UNDER_WAY : ''),
    /** Which lines the next run leaves out, or pays for once more. */
    note: noteOf(plan, lines.length),
    lineCount: lines.length,
    price,
    missing: missing(),

    changeDraft,
    changeMaterials: edit,
    changeImageModel(imageModel: string) {
      const isNewest = imageModel === 'image_gpt_2_5';
      changeDraft({ imageModel, ...(isNewest && { imageRatio: '3:4', imageResolution: '1K' }) });
    },
    changeKind(next: BatchKind) {
      if (next === kind) return;
      const fresh = newBatchForm(businessMode, next);
      // The host's default folder is known only to the field, which proposes it once.
      setForm({ ...fresh, draft: { ...fresh.draft, outputDir: fresh.draft.outputDir || draft.outputDir } });
      setMessage(noMessage);
      setSaveFolder('');
      setHasBegun(false);
    },
    start: () =>
      press(async () => {
        setMessage(noMessage);
        setHasBegun(true);
        try {
          if (left.length > 0) await runner.recoverPending(left.map(({ id }) => id));
          else await (isV2 ? startV2() : startLegacy());
        } catch (error) {
          setMessage(failureMessage(error));
        }
      }),
  };
}
