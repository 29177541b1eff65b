/*
 * Reads and writes the batch form's settings for one business mode and kind. Whatever the storage
 * returns passes through `usableDraft`, so callers get a complete draft even from missing or
 * damaged data. Checking happens on reading; writing stores the draft as it is.
 */
import type { BusinessMode } from '../../../contracts/values/businessMode';
import {
  apiImageModel,
  imageModelRatioOptions,
  selectableImageModelFromDraft,
} from '../../../contracts/values/imageModels';
import type { PlainRecord } from '../../../contracts/values/records';
import { normalizeBatchVideoModel } from '../../../contracts/video/videoCapabilities';
import { initialOutputDir } from '../../api/outputFolders';
import * as formDrafts from '../../forms/formDrafts';
import type { BatchKind } from './BatchKind';
import { BATCH_VIDEO_DURATIONS, BATCH_VIDEO_RATIOS, MAX_VIDEO_TASKS } from './batchVideo';

/** The settings of one business mode and kind. They last as long as the window. */
export interface BatchDraft {
  outputDir: string;
  detailCount: 9;
  imageModel: string;
  /** Ratio and resolution of the Vessa 3.5 collage. */
  imageRatio: string;
  imageResolution: string;
  videoModel: string;
  videoRatio: string;
  videoDuration: string;
  videoResolution: string;
  /**
   * A whole number from 1 to `MAX_VIDEO_TASKS`.
   */
  videoTaskCount: number;
  /** May be longer than the count: lowering the count loses no text. */
  videoScripts: readonly string[];
  matchMode: 'normal' | 'exact';
}

/**
 * Compares strictly, so a stored number never matches a choice that is written as text.
 */
const oneOf = (choices: readonly string[], value: unknown, fallback: string): string =>
  choices.find((choice) => choice === value) ?? fallback;

/** A stored draft with a default in place of every missing or invalid value. */
function usableDraft(stored: PlainRecord): BatchDraft {
  const { outputDir, videoDuration, videoTaskCount, videoScripts } = stored;
  // The ratios are those offered at 1K, whichever resolution is stored.
  const ratios = imageModelRatioOptions('image_gpt_2_5', '1K').map(({ value }) => value);
  // Fractions are cut and the result is clamped below: 2.9 becomes 2, 0 becomes 1. A count stored
  // as text is not converted and gives 3.
  const count = typeof videoTaskCount === 'number' ? Math.trunc(videoTaskCount) : 3;
  return {
    outputDir: typeof outputDir === 'string' ? outputDir : '',
    detailCount: 9,
    imageModel: apiImageModel(selectableImageModelFromDraft(stored.imageModel)),
    imageRatio: oneOf(ratios, stored.imageRatio, '1:1'),
    imageResolution: oneOf(['2K', '4K'], stored.imageResolution, '1K'),
    videoModel: normalizeBatchVideoModel(stored.videoModel),
    videoRatio: oneOf(BATCH_VIDEO_RATIOS, stored.videoRatio, '9:16'),
    videoDuration:
      typeof videoDuration === 'string' ? oneOf(BATCH_VIDEO_DURATIONS, videoDuration, '10') : '6',
    videoResolution: oneOf(['1080P'], stored.videoResolution, '720P'),
    videoTaskCount: Math.min(MAX_VIDEO_TASKS, Math.max(1, count)),
    videoScripts: Array.isArray(videoScripts) ? videoScripts.map((script) => String(script ?? '')) : [],
    matchMode: stored.matchMode === 'exact' ? 'exact' : 'normal',
  };
}

/**
 * The defaults without any storage, with an empty output folder.
 */
export const firstBatchDraft = usableDraft({});

/**
 * The stored fields are spread last, so a folder chosen in the form wins over the initial one,
 * which fills in only when the draft has none.
 */
export const readBatchDraft = (businessMode: BusinessMode, kind: BatchKind): BatchDraft =>
  usableDraft({
    outputDir: initialOutputDir('batch', businessMode),
    ...formDrafts.readBatchDraft(businessMode, kind),
  });

export const writeBatchDraft = (businessMode: BusinessMode, kind: BatchKind, draft: BatchDraft): void =>
  formDrafts.writeBatchDraft(businessMode, kind, { ...draft });
