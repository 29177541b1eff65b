import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { paramValue } from '../../../contracts/legacy/formFields';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { generationModelForPage } from '../../../contracts/values/imageModels';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { initialOutputDir, rememberedOutputDir } from '../../api/outputFolders';
import { useSelector } from '../../base/useSelector';
import type { FormValues } from '../../forms/formDrafts';
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { useGenerationV2Workflow } from '../../tasks/generation-v2/useGenerationV2Workflow';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isAt } from '../../tasks/records/requestStage';
import {
  createRuntime,
  runtimeFromStoredTask,
  type TaskRuntime,
  validationRuntime,
} from '../../tasks/records/TaskRuntime';
import { useTasks } from '../../tasks/records/useTasks';
import { useHandler } from '../../ui/useHandler';
import { type GenerationMode, type GenerationOrder, type Materials, noMaterials } from './GenerationOrder';
import { type GenerationRunState, GenerationRuns } from './GenerationRuns';
import { generationKey } from './generationRequest';
import { changeImageModel, firstModelChoice, type ModelChoice } from './modelChoice';
import { prepareV2Generation } from './prepareV2Generation';
import { prepareV2Result } from './v2GenerationRequest';

export interface GenerationPageProps {
  page: GenerationMode;
  title: string;
  businessMode: BusinessMode;
  detailCount: number;
  apiClient: ApiClient;
  session: AccountSession;
}

export type GenerationPageState = ReturnType<typeof useGenerationPage>;

function runtimeOf(run: GenerationRunState, task: GenerationTask | undefined): TaskRuntime {
  const runtime = task ? runtimeFromStoredTask(task) : createRuntime();
  if (run.step === 'refused') {
    const { message, reason } = run;
    return { ...(task ? runtime : validationRuntime(message)), message, reason };
  }
  if (run.step !== 'sending') return runtime;
  return { ...runtime, status: task?.regenerateRequest ? 'submitting' : 'uploading' };
}

/** The state of a generation page. The workbench mounts a page anew for each mode, market and sign-in. */
export function useGenerationPage({
  page,
  title,
  businessMode,
  detailCount,
  apiClient,
  session,
}: GenerationPageProps) {
  const [materials, setMaterials] = useState<Materials<File>>(noMaterials);
  const [choice, setChoice] = useState(() => firstModelChoice(page));
  const [videoModel, setVideoModel] = useState('video_google_omni');
  const [outputDir, setOutputDir] = useToolOutputDir(page, businessMode);

  const runs = useMemo(
    () => new GenerationRuns(apiClient, session.actor_user_id, page, businessMode),
    [apiClient, session.actor_user_id, page, businessMode],
  );
  const takeUp = useEffectEvent((task?: GenerationTask) => {
    if (task?.outputDir && !isAt(task, 'saved') && !rememberedOutputDir(page, businessMode))
      setOutputDir(task.outputDir, { persist: false });
  });
  useEffect(() => {
    takeUp(runs.start());
    return () => runs.stop();
  }, [runs]);
  const run = useSelector(runs);
  const task = useTasks((tasks) => tasks.find(({ id }) => id === run.id));

  const hasRunner = page === 'poster' || page === 'detail';
  const runner = useGenerationV2Workflow({
    apiClient,
    session,
    businessMode,
    enabled: hasRunner,
    draftRevisionRef: useRef(0),
    pendingWorkflow: { page, workspace: page },
    onPreview: (previewed) => runs.follow(previewed),
    prepareResult: prepareV2Result,
  });
  const isV2 = hasRunner && choice.model === 'image_gpt_2_5';
  const tier = runner.capability.resolutionOptions.find(({ value }) => value === choice.resolution);
  /** Nothing that was prepared or priced for the form as it was may be sent, and its refusal may no longer hold. */
  const formChanged = useHandler(() => {
    runner.invalidateQuote();
    runs.dismissRefusal();
  });
  const changing =
    <Values extends unknown[]>(change: (...values: Values) => void) =>
    (...values: Values) => {
      formChanged();
      change(...values);
    };

  return {
    /** Prices and sends the requests that an earlier press left unsent. */
    continueUnsent(unsent: readonly GenerationTask[]) {
      if (!runs.isSecondClick()) void runner.recoverPending(unsent.map(({ id }) => id));
    },
    materials,
    choice,
    videoModel,
    outputDir,
    runner,
    hasRunner,
    isV2,
    tier,
    task,
    runtime: runtimeOf(run, task),
    setOutputDir,
    formChanged,
    setVideoModel: changing(setVideoModel),
    changeMaterials: changing((changes: Partial<Materials<File>>) =>
      setMaterials((now) => ({ ...now, ...changes })),
    ),
    changeChoice: changing((changes: Partial<ModelChoice>) => setChoice((now) => ({ ...now, ...changes }))),
    changeModel: changing((model: string) => setChoice((now) => changeImageModel(now, model))),

    restore(restored: GenerationTask, images: string[]) {
      if (restored.generationRoute === 'v2') runner.selectTask(restored, images);
      runs.follow(restored);
    },

    runGenerationTask({ prompt, params }: Pick<FormValues, 'prompt' | 'params'>, files = materials) {
      const folder =
        paramValue(params, '输出目录') || outputDir.trim() || initialOutputDir(page, businessMode);
      const model = generationModelForPage(page, choice.model, videoModel);
      const order: GenerationOrder = {
        page,
        businessMode,
        title,
        detailCount,
        model,
        prompt,
        params,
        files,
        outputDir: folder,
        session,
      };
      setOutputDir(folder);
      if (!isV2) return void runs.run(order);
      if (runs.isSecondClick()) return;
      void runner.beginQuote(async () => [await prepareV2Generation(apiClient, order, tier)], {
        asked: [generationKey(order, tier)],
        outputDir: folder,
        allowsAnother: true,
      });
    },
  };
}
