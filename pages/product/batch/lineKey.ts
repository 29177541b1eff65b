import { textFingerprint } from '../../base/textFingerprint';
import { fileIdentity } from '../../tasks/generation-v2/generationDraftKey';
import { type BatchForm, usesVessa35 } from './BatchForm';
import type { BatchLine } from './planBatchLines';

export const BATCH_UNDER_WAY = '其中有线路正在确认是否已提交，结果会自动更新；本次未提交';

/** Equal for two lines that ask for the same. */
export function lineKey(form: BatchForm, line: BatchLine): string {
  const { kind, draft } = form;
  const { file, modelFiles, sceneFiles, script, template } = line;
  const settings =
    kind === 'video'
      ? [draft.videoModel, draft.videoRatio, draft.videoDuration, draft.videoResolution, script]
      : // A look at Vessa 3.5 changes the ratio, which the other models don't use.
        [draft.imageModel, usesVessa35(form) ? [draft.imageRatio, draft.imageResolution] : template?.payload];
  const files = [file, ...modelFiles, ...sceneFiles].map(fileIdentity);
  return textFingerprint(JSON.stringify([kind, settings, files]));
}
