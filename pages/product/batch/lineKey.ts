import { fileIdentity } from '../../tasks/generation-v2/generationDraftKey';
import { packageDraftFingerprint } from '../package/packageDraftFingerprint';
import type { BatchForm } from './BatchForm';
import type { BatchLine } from './planBatchLines';

export const BATCH_UNDER_WAY = '其中有线路正在确认是否已提交，结果会自动更新；本次未提交';

/** Equal for two lines that ask for the same. */
export function lineKey({ kind, draft }: BatchForm, line: BatchLine): string {
  const { file, modelFiles, sceneFiles, script, template } = line;
  const settings =
    kind === 'video'
      ? [draft.videoModel, draft.videoRatio, draft.videoDuration, draft.videoResolution, script]
      : [draft.imageModel, draft.imageRatio, draft.imageResolution, template?.payload];
  const files = [file, ...modelFiles, ...sceneFiles].map(fileIdentity);
  return packageDraftFingerprint([kind, settings, files]);
}
