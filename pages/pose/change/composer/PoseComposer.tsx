import { poseOptionLabel } from '../../../../contracts/pose/filterPoseCapabilities';
import { imageModelDisplayName } from '../../../../contracts/values/imageModels';
import type { ApiClient } from '../../../api/ApiClient';
import { outputFolderRefusal } from '../../../api/outputFolders';
import { useSelector } from '../../../base/useSelector';
import { settingsOffer } from '../../../forms/batch/restoredSettings';
import { OutputDirectoryField } from '../../../forms/OutputDirectoryField';
import { PaidButton } from '../../../forms/price/PaidButton';
import { leftOutNote } from '../../../tasks/generation-v2/planOrder';
import { Button } from '../../../ui/Button';
import { LabeledSelectField } from '../../../ui/LabeledSelectField';
import { StatusLine } from '../../../ui/StatusLine';
import { noMessage } from '../../../ui/Tone';
import type { PoseFormProps } from '../PoseFormProps';
import type { PoseWorkspace } from '../store/createPoseWorkspace';
import { defaultChoices } from '../store/defaultChoices';
import type { PoseState } from '../store/PoseState';
import {
  allowedCounts,
  canSubmitPose,
  chosenModel,
  chosenOption,
  frozenPlan,
  hasDuplicateInFlight,
  isFolderBatch,
  planPictures,
  poseSubmitBlocker,
} from '../store/poseDraft';
import { unfinishedPoses } from '../store/unfinishedPoses';
import { DUPLICATE_REFUSAL } from '../submit/hasPendingDuplicatePose';
import { jobsToSend } from '../submit/poseFolderBatch';
import { FolderPhotos } from './FolderPhotos';
import { ModelPhoto } from './ModelPhoto';
import styles from './PoseComposer.module.css';
import { PoseModeBar } from './PoseModeBar';
import { ChosenPoses, SmartSourceChoice } from './PoseSourceChoice';
import { PoseTextPrompt } from './PoseTextPrompt';
import { usePosePrice } from './usePosePrice';

interface PoseComposerProps {
  apiClient: ApiClient;
  workspace: PoseWorkspace;
  outputDir: string;
  onOutputDirChange: (folder: string, options?: { persist?: boolean }) => void;
}

export function PoseComposer({ apiClient, workspace, outputDir, onOutputDirChange }: PoseComposerProps) {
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
      <PoseSubmit {...form} apiClient={apiClient} />
    </>
  );
}

function PoseParameters({ workspace: { form }, state }: PoseFormProps) {
  const { capabilities, mode } = state;
  const plan = frozenPlan(state);
  const shown = plan && capabilities ? { ...state, ...defaultChoices(capabilities, plan) } : state;
  const { modelId } = shown;
  const disabled = state.busy || !capabilities;
  const models = capabilities?.models ?? [];
  const options = chosenModel(shown)?.options ?? [];
  const ratios = chosenOption(shown)?.aspectRatios ?? [];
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
        value={shown.aspectRatio}
        options={ratios.map((ratio) => ({ value: ratio, label: ratio }))}
        disabled={disabled}
        onChange={form.changeRatio}
      />
      <LabeledSelectField
        label="分辨率"
        value={shown.optionIndex}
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

/** The field that the blocker is about. */
function blockedField(state: PoseState): string {
  if (outputFolderRefusal(state.outputDir)) return 'folder';
  if (isFolderBatch(state) ? state.folderPhotos.length === 0 : !state.photo) return 'photo';
  return state.mode === 'text' ? 'prompt' : 'poses';
}

/** What the press leaves out, or pays for once more. */
function orderNote(state: PoseState): string {
  const plan = frozenPlan(state);
  const toSend = plan ? jobsToSend(plan).length : 0;
  if (plan && !state.busy && toSend > 0 && toSend < plan.jobs.length)
    return leftOutNote(toSend, plan.jobs.length - toSend);
  if (state.mode !== 'image' || plan) return '';
  const { count, existing, note } = planPictures(state);
  return existing > 0 && !note ? leftOutNote(count, existing) : note;
}

function PoseSubmit({ apiClient, workspace, state }: PoseFormProps & { apiClient: ApiClient }) {
  const { active, busy, message, dialog } = state;
  const price = usePosePrice(apiClient, state);
  const unfinished = unfinishedPoses(state);
  const isRepeated = hasDuplicateInFlight(state);
  const note = isRepeated ? DUPLICATE_REFUSAL : orderNote(state);
  const isReady =
    state.availability[state.mode] === 'available' && state.capabilities !== null && !state.isReadingFolder;
  const blocker = busy || isRepeated ? '' : poseSubmitBlocker(state);
  const hasNoModel = active && !state.isLoadingCapabilities && !state.capabilities?.models.length;
  return (
    <div className={styles.foot}>
      {hasNoModel && (
        <Button size="small" onClick={workspace.form.loadPoseModeCapabilities}>
          重新加载模型
        </Button>
      )}
      <PaidButton
        label="立即生成"
        price={price}
        // The open dialog shows the message itself.
        message={dialog ? noMessage : message}
        missing={blocker ? { text: blocker, field: blockedField(state) } : undefined}
        disabled={
          isRepeated ? DUPLICATE_REFUSAL : isReady ? !blocker && !canSubmitPose(state) : blocker || true
        }
        busy={busy}
        busyText={state.isUploadingPhoto ? '上传模特图中…' : '处理中…'}
        offer={unfinished && settingsOffer({ ...unfinished, ...workspace.form })}
        onPress={() => void workspace.submitPoseDraft(state)}
      >
        {/* A press may have been answered with the same. */}
        <StatusLine quiet tone="neutral" message={note === message.text ? '' : note} />
      </PaidButton>
    </div>
  );
}
