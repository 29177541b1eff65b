import { useEffect, useRef, useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import { useGenerationV2Workflow } from '../../tasks/generation-v2/useGenerationV2Workflow';
import { LegacyVideoRecovery } from '../../tasks/recovery/LegacyVideoRecovery';
import { type Message, noMessage } from '../../ui/Tone';
import { usePaidPress } from '../layout/usePaidPress';
import { type BatchForm, newBatchForm, usesVessa35 } from './BatchForm';
import type { BatchKind } from './BatchKind';
import { type BatchDraft, writeBatchDraft } from './batchDraft';
import { isLegacyBatchLine } from './batchGroups';
import {
  buildDetailGpt25Lines,
  motherImageChoice,
  motherImageKeys,
  prepareDetailCollage,
} from './buildDetailGpt25Lines';
import { startBatchRun } from './startBatchRun';
import { type CurrentRun, useBatchTable } from './useBatchTable';
import { useBatchVideoModels } from './useBatchVideoModels';
import { useTickedTemplates } from './useTickedTemplates';

export interface BatchPageOptions {
  businessMode: BusinessMode;
  apiClient: ApiClient;
  session: AccountSession;
  /** Fixes the kind and hides its controls. */
  fixedTaskType?: BatchKind;
}

export type BatchPageState = ReturnType<typeof useBatchPage>;

export function useBatchPage({ businessMode, apiClient, session, fixedTaskType }: BatchPageOptions) {
  const [form, setForm] = useState(() => newBatchForm(businessMode, fixedTaskType ?? 'detail'));
  const [run, setRun] = useState<CurrentRun>();
  const [saveFolder, setSaveFolder] = useState('');
  const [message, setMessage] = useState<Message>(noMessage);
  const [isStarting, press] = usePaidPress();
  const { kind, draft } = form;

  const templates = useTickedTemplates(kind, businessMode);
  const table = useBatchTable(form, run, templates.ticked.length);
  const videoModels = useBatchVideoModels(apiClient, session.access_token, kind === 'video');
  const draftRevisionRef = useRef(0);
  const runner = useGenerationV2Workflow({
    apiClient,
    session,
    businessMode,
    pendingWorkflow: { page: 'batch', workspace: 'detail' },
    enabled: kind === 'detail',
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
  const unsent = runner.pending.find(isUnsent);
  const mother = motherImageChoice(runner.capability, draft);

  function edit(change: (form: BatchForm) => BatchForm): void {
    runner.invalidateQuote();
    setMessage(noMessage);
    setForm(change);
  }
  const changeDraft = (changes: Partial<BatchDraft>) =>
    edit((current) => ({ ...current, draft: { ...current.draft, ...changes } }));
  const clearTable = () => setRun((current) => current && { ...current, isOutdated: true });

  async function startV2(): Promise<void> {
    // The table shows what is sent, also when the form has changed since.
    if (unsent) {
      const { generationBatchId: groupId } = unsent;
      setRun((current) => (current?.groupId === groupId ? { ...current, isOutdated: false } : { groupId }));
    }
    const build = async () => {
      const { requests, ...built } = await buildDetailGpt25Lines(apiClient, session, form, runner.capability);
      setRun(built);
      return requests;
    };
    await runner.beginQuote(build, { pictureKeys: motherImageKeys(form) });
  }

  async function startLegacy(): Promise<void> {
    const { submitted, outputDir, ...started } = startBatchRun(apiClient, session, form, templates.ticked);
    setRun(started);
    setSaveFolder(outputDir);
    changeDraft({ outputDir });
    const outcomes = await submitted;
    if (outcomes.every(({ step }) => step === 'failed')) {
      setMessage({ text: '没有线路创建成功，请查看任务列表', tone: 'error' });
    }
  }

  const v2Label = unsent ? '继续生成' : '开始生成';
  const videoObstacle = kind === 'video' ? videoModels.message : '';
  return {
    form,
    templates,
    table,
    videoModels,
    runner,
    mother,
    saveFolder,
    message: isV2 ? runner.message : message,
    isBusy: isStarting || (isV2 && runner.busy),
    startLabel: isV2 ? v2Label : '开始批量生成',
    busyLabel: isV2 ? '处理中' : '批量生成中',
    /** Why no run can start; empty when one can. */
    obstacle: isV2 ? mother.blockMessage : videoObstacle,

    changeDraft,
    changeMaterials(change: (form: BatchForm) => BatchForm) {
      edit(change);
      clearTable();
    },
    changeImageModel(imageModel: string) {
      const isNewest = imageModel === 'image_gpt_2_5';
      changeDraft({ imageModel, ...(isNewest && { imageRatio: '3:4', imageResolution: '1K' }) });
      clearTable();
    },
    changeKind(next: BatchKind) {
      if (next === kind) return;
      const fresh = newBatchForm(businessMode, next);
      // The host's default folder is known only to the field, which proposes it once.
      edit(() => ({
        ...fresh,
        draft: { ...fresh.draft, outputDir: fresh.draft.outputDir || draft.outputDir },
      }));
      setRun(undefined);
      setSaveFolder('');
    },
    start: () =>
      press(async () => {
        setMessage(noMessage);
        try {
          await (isV2 ? startV2() : startLegacy());
        } catch (error) {
          setMessage(failureMessage(error));
        }
      }),
  };
}
