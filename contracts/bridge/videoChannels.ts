import { bridgeEvent, channel, type Later } from './channel';

export interface VideoToolResultRequest {
  url: string;
  kind: 'video' | 'audio';
  /** Proposed in the save dialog. */
  fileName: string;
}

export interface RemoteMediaRequest {
  url: string;
  fileName?: string;
  headers?: Record<string, string>;
  /** An absolute folder; without one the user chooses the file. */
  outputDir?: string;
}

export interface SavedMedia {
  ok: boolean;
  canceled: boolean;
  path: string;
  error: string;
}

export interface HiddenWatermarkItem {
  resultUrl: string;
  index?: number;
  clientRequestId?: string;
}

export interface HiddenWatermarkBatchResult {
  /** Every item was saved. */
  ok: boolean;
  canceled: boolean;
  /** The new folder. */
  path: string;
  savedCount: number;
  results: { index: number; clientRequestId: string; ok: boolean; path: string; error: string }[];
  failures: string[];
}

export interface LocalWatermarkRemoveRequest {
  sourceUrl: string;
  /** An absolute folder; the default output root when absent. */
  outputDir?: string;
  /** Without one, no progress is reported. */
  requestId?: string;
}

export interface LocalWatermarkRemoveResult {
  ok: boolean;
  status: 'completed' | 'failed';
  fileName: string;
  filePath: string;
  outputDir: string;
  title: string;
  sourcePlatform: 'direct' | 'unknown';
  error: string;
}

export const videoChannels = {
  saveRemoteMedia: channel<(request: RemoteMediaRequest) => SavedMedia>('save-remote-media'),
  saveVideoToolResult: channel<(request: VideoToolResultRequest) => SavedMedia>('save-video-tool-result'),
  /** Pages hand over the file they picked; the host receives its local path. */
  probeVideoToolFile:
    channel<(path: string) => { fps: number; width: number; height: number; durationSeconds: number }>(
      'probe-video-tool-file',
    ),
  saveHiddenWatermarkBatch: channel<
    (request: { items: HiddenWatermarkItem[] }) => HiddenWatermarkBatchResult
  >('save-hidden-watermark-batch'),
  localWatermarkRemove:
    channel<(request: LocalWatermarkRemoveRequest) => LocalWatermarkRemoveResult>('local-watermark-remove'),
  saveDirectorProject: channel<(request: Later) => Later>('director-project-save'),
  mergeDirectorVideos: channel<(request: Later) => Later>('director-video-merge'),
};

export const videoEvents = {
  onLocalWatermarkProgress: bridgeEvent<{ requestId: string; bytes: number; total: number }>(
    'local-watermark-progress',
  ),
};
