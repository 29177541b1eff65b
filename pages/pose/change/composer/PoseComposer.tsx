import { poseOptionLabel } from '../../../../contracts/pose/filterPoseCapabilities';
import { DIRECT_POSE_MODEL } from '../../../../contracts/pose/poseRequests';
import { imageModelDisplayName } from '../../../../contracts/values/imageModels';
import { useSelector } from '../../../base/useSelector';
import { OutputDirectoryField } from '../../../forms/OutputDirectoryField';
import { Button } from '../../../ui/Button';
import { LabeledSelectField } from '../../../ui/LabeledSelectField';
import { StatusLine } from '../../../ui/StatusLine';
import { noMessage } from '../../../ui/Tone';
import type { PoseFormProps } from '../PoseFormProps';
import type { PoseWorkspace } from '../store/createPoseWorkspace';
import {
  allowedCounts,
  canSubmitPose,
  chosenModel,
  chosenOption,
  isFolderBatch,
  poseSubmitBlocker,
} from '../store/poseDraft';
import { FolderPhotos } from './FolderPhotos';
import { ModelPhoto } from './ModelPhoto';
import styles from './PoseComposer.module.css';
import { PoseModeBar } from './PoseModeBar';
import { ChosenPoses, SmartSourceChoice } from './PoseSourceChoice';
import { PoseTextPrompt } from './PoseTextPrompt';

interface PoseComposerProps {
  workspace: PoseWorkspace;
  outputDir: string;
  onOutputDirChange: (folder: string, options?: { persist?: boolean }) => void;
}

export function PoseComposer({ workspace, outputDir, onOutputDirChange }: PoseComposerProps) {
  const state = useSelector(workspace);
  const form = { workspace, state };
  return (
    <>
      <div className={styles.form}>
        {isFolderBatch(state) ? (
          <FolderPhotos {...form} />
        ) : (
          <ModelPhoto
            photo={state.photo}
            disabled={state.busy || !state.active}
            onChange={workspace.form.changePhoto}
          />
        )}
        <PoseModeBar {...form} />
        {state.mode === 'image' && <ChosenPoses {...form} />}
        {state.mode === 'smart' && <SmartSourceChoice {...form} />}
        {state.mode === 'text' && <PoseTextPrompt {...form} />}
        <PoseParameters {...form} />
        <div>
          <OutputDirectoryField
            page="pose_studio"
            businessMode="domestic"
            name="pose_output_dir_输出目录"
            value={outputDir}
            onValueChange={onOutputDirChange}
          />
          <p className={styles.note}>成品自动保存到此目录</p>
        </div>
      </div>
      <PoseSubmit {...form} />
    </>
  );
}

function PoseParameters({ workspace: { form }, state }: PoseFormProps) {
  const { capabilities, modelId, mode } = state;
  const disabled = state.busy || !capabilities;
  const models = capabilities?.models ?? [];
  const options = chosenModel(state)?.options ?? [];
  const ratios = chosenOption(state)?.aspectRatios ?? [];
  return (
    <div className={styles.parameters}>
      <LabeledSelectField
        label="现有图片模型"
        value={modelId}
        options={models.map((model) => ({
          value: model.modelId,
          label: imageModelDisplayName(model.modelId),
        }))}
        disabled={disabled}
        onChange={form.changeModel}
      />
      <LabeledSelectField
        label="画面比例"
        value={state.aspectRatio}
        options={ratios.map((ratio) => ({ value: ratio, label: ratio }))}
        disabled={disabled}
        onChange={form.changeRatio}
      />
      <LabeledSelectField
        label="分辨率"
        value={state.optionIndex}
        options={options.map((option, index) => ({
          value: `${index}`,
          label: poseOptionLabel(modelId, option),
        }))}
        disabled={disabled}
        onChange={(index) => form.changeOption(Number(index))}
      />
      {mode !== 'image' && (
        <LabeledSelectField
          label="成品张数"
          value={state.count}
          options={allowedCounts(state).map((count) => ({ value: `${count}`, label: `${count} 张` }))}
          disabled={disabled}
          onChange={(count) => form.changeCount(Number(count))}
        />
      )}
    </div>
  );
}

function PoseSubmit({ workspace, state }: PoseFormProps) {
  const { active, busy, message, dialog } = state;
  const blocker = busy ? '' : poseSubmitBlocker(state);
  const hasNoModel = active && !state.isLoadingCapabilities && !state.capabilities?.models.length;
  const busyText = state.isUploadingPhoto ? '上传模特图中…' : '处理中…';
  return (
    <div className={styles.foot}>
      {/* The open dialog shows the message itself. */}
      <StatusLine message={dialog ? noMessage : message} />
      {(blocker || hasNoModel) && (
        <div className={styles.blocker}>
          <p>{blocker}</p>
          {hasNoModel && (
            <Button size="small" onClick={workspace.form.loadPoseModeCapabilities}>
              重新加载模型
            </Button>
          )}
        </div>
      )}
      <div className={styles.submit}>
        {state.modelId === DIRECT_POSE_MODEL && <p>按服务端报价</p>}
        <Button
          look="strong"
          size="large"
          disabled={!canSubmitPose(state)}
          busy={busy}
          busyText={busyText}
          onClick={workspace.submitPoseDraft}
        >
          立即生成
        </Button>
      </div>
    </div>
  );
}
