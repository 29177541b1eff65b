import type { VideoToolOutput } from '../video/videoToolJob';
import { bridgeEvent, channel } from './channel';

export interface VideoToolResultRequest {
  url: string;
  /** The kinds of a video tool's outputs. All but videos are sounds. */
  kind: VideoToolOutput['kind'];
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

export interface DirectorProjectRequest {
  /** Receives a new project folder when `projectDir` is absent. */
  rootDir?: string;
  projectDir?: string;
  projectName?: string;
  project?: Record<string, unknown>;
}

export interface DirectorProjectResult {
  ok: boolean;
  projectDir: string;
  projectJsonPath: string;
  folders: Record<string, string>;
  error?: string;
}

export interface DirectorMergeRequest {
  videos: { path: string }[];
  projectDir?: string;
  outputName?: string;
}

export interface DirectorVideoProbe {
  path: string;
  width: number;
  height: number;
  fps: string;
  duration: number;
}

export interface DirectorMergeResult {
  ok: boolean;
  outputPath: string;
  outputDir: string;
  probes: DirectorVideoProbe[];
  error?: string;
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
  saveDirectorProject:
    channel<(request: DirectorProjectRequest) => DirectorProjectResult>('director-project-save'),
  mergeDirectorVideos:
    channel<(request: DirectorMergeRequest) => DirectorMergeResult>('director-video-merge'),
};

export const videoEvents = {
  onLocalWatermarkProgress: bridgeEvent<{ requestId: string; bytes: number; total: number }>(
    'local-watermark-progress',
  ),
};
