import { poseCountChoices } from '../../../../contracts/pose/filterPoseCapabilities';
import { DIRECT_POSE_MODEL, type PoseCapabilities } from '../../../../contracts/pose/poseRequests';
import type { PoseFolderSettings } from '../submit/poseFolderBatch';

export type PoseSettings = PoseFolderSettings & { count?: number };

export const keptRatio = (offered: readonly string[], ratio: string) =>
  offered.includes(ratio) ? ratio : (offered[0] ?? '');

/** The form's choices for these capabilities: the preferred ones as far as they are offered. */
export function defaultChoices({ mode, models }: PoseCapabilities, preferred: Partial<PoseSettings> | null) {
  const { modelId, sizeTier, generationMode, aspectRatio = '', count = 0 } = preferred ?? {};
  const withId = (id?: string) => models.find((model) => model.modelId === id);
  const model = withId(modelId) ?? withId(DIRECT_POSE_MODEL) ?? models[0];
  const found = model?.options.findIndex(
    (option) =>
      option.sizeTier === sizeTier &&
      option.generationMode === generationMode &&
      option.aspectRatios.includes(aspectRatio),
  );
  const optionIndex = Math.max(0, found ?? 0);
  const { aspectRatios = [], countValues = [] } = model?.options[optionIndex] ?? {};
  return {
    modelId: model?.modelId ?? '',
    optionIndex,
    count: poseCountChoices(mode, countValues).includes(count) ? count : (countValues[0] ?? 1),
    aspectRatio: keptRatio(aspectRatios, aspectRatio),
  };
}
