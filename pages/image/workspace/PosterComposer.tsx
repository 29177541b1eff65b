import { useState } from 'react';
import { withoutFullStop } from '../../../contracts/errors/failureMessage';
import {
  imageModelResolutionOptions,
  ordinaryImageModelOptions,
} from '../../../contracts/values/imageModels';
import { selectFolder } from '../../api/selectFolder';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { capabilityRatioOptions, capabilityResolutionOptions } from '../../forms/capabilityOptions';
import { PromptComposer } from '../../forms/PromptComposer';
import { settledPrice } from '../../forms/price/Price';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isRuntimeBusy, runtimeFailure } from '../../tasks/records/TaskRuntime';
import { Button } from '../../ui/Button';
import { FolderPath } from '../../ui/FolderPath';
import { StatusLine } from '../../ui/StatusLine';
import { plainOptions } from '../../ui/selectOptions';
import { noMaterials } from './GenerationOrder';
import { posterRatios } from './modelChoice';
import styles from './PosterComposer.module.css';
import type { GenerationPageState } from './useGenerationPage';
import { v2SizeProblem } from './v2GenerationRequest';

const V2_MODEL = 'image_gpt_2_5';

const canContinue = (pending: readonly GenerationTask[]): boolean =>
  pending.some(isUnsent) &&
  !pending.some(
    (task) => task.generationSubmissionState === 'unknown' || task.details?.generationProtocolError,
  );

/** The side column of the poster mode. */
export function PosterComposer({ state }: { state: GenerationPageState }) {
  const { choice, runner, runtime, isV2, outputDir } = state;
  const { model, ratio } = choice;
  const [prompt, setPrompt] = useState('');
  const { capability } = runner;
  const resolution = model === 'image_gpt' ? '1K' : choice.resolution;
  const problem = isV2 ? v2SizeProblem(state.tier, ratio, capability.message) : '';
  const isContinued = isV2 && canContinue(runner.pending);
  const modelOptions = ordinaryImageModelOptions
    .map((option) => ({ ...option, disabled: option.value === V2_MODEL && !capability.available }))
    .sort((a, b) => Number(a.value === V2_MODEL) - Number(b.value === V2_MODEL));
  const pointsLabel =
    model === 'image_vessa2_5' ? '预计 1.00 点/张，实际扣点以服务端为准' : isV2 && capability.priceLabel;

  const chooseFolder = async () => {
    const isCurrent = makeScopeGuard();
    const chosen = await selectFolder(outputDir);
    if (!chosen || !isCurrent()) return;
    state.formChanged();
    state.setOutputDir(chosen);
  };

  return (
    <PromptComposer
      uploadNote="最多 9 张"
      defaultImageRole="reference"
      onImagesChange={state.formChanged}
      promptValue={prompt}
      onPromptChange={(text) => {
        state.formChanged();
        setPrompt(text);
      }}
      model={model}
      modelOptions={modelOptions}
      onModelChange={state.changeModel}
      ratio={ratio}
      ratioOptions={
        isV2
          ? capabilityRatioOptions(capability, choice, '当前清晰度不可用')
          : plainOptions(posterRatios(model))
      }
      onRatioChange={(ratio) => state.changeChoice({ ratio })}
      resolution={resolution}
      resolutionOptions={
        isV2 ? capabilityResolutionOptions(capability, resolution) : imageModelResolutionOptions(model)
      }
      onResolutionChange={(resolution) => state.changeChoice({ resolution })}
      format="JPEG"
      formatOptions={plainOptions(['JPEG'])}
      count={1}
      countOptions={[{ value: '1', label: '1 张' }]}
      price={{ ...settledPrice, note: pointsLabel || settledPrice.note }}
      submitLabel={isContinued ? '继续生成' : '立即生成图片'}
      submitDisabled={isV2 && !isContinued && (!capability.available || Boolean(problem))}
      loading={isV2 ? runner.busy : isRuntimeBusy(runtime)}
      error={problem}
      toolbarActionSlot={
        <div className={styles.folder}>
          <FolderPath path={outputDir} placeholder="请选择保存目录" />
          <Button onClick={chooseFolder}>选择</Button>
        </div>
      }
      footerSlot={
        <>
          {!problem && <StatusLine message={isV2 ? runner.message : runtimeFailure(runtime)} />}
          <p className={styles.note}>
            {!capability.available && `Vessa3.5：${withoutFullStop(capability.message)}；`}
            最终消耗以服务端确认为准
          </p>
        </>
      }
      onContinuePreparedRequest={
        isContinued ? () => state.continueUnsent(runner.pending.filter(isUnsent)) : undefined
      }
      onSubmit={(images) =>
        state.runGenerationTask(
          { prompt, params: { 输出比例: ratio, 分辨率: resolution } },
          { ...noMaterials, product: images.flatMap(({ file }) => file ?? []) },
        )
      }
    />
  );
}
