import { bridgeEvent, channel, type Later } from './channel';

export const videoChannels = {
  saveRemoteMedia: channel<(request: Later) => Later>('save-remote-media'),
  saveVideoToolResult: channel<(request: Later) => Later>('save-video-tool-result'),
  /** Pages hand over the file they picked; the host receives its local path. */
  probeVideoToolFile:
    channel<(path: string) => { fps: number; width: number; height: number; durationSeconds?: number }>(
      'probe-video-tool-file',
    ),
  saveHiddenWatermarkBatch: channel<(request: Later) => Later>('save-hidden-watermark-batch'),
  localWatermarkRemove: channel<(request: Later) => Later>('local-watermark-remove'),
  saveDirectorProject: channel<(request: Later) => Later>('director-project-save'),
  mergeDirectorVideos: channel<(request: Later) => Later>('director-video-merge'),
};

export const videoEvents = {
  onLocalWatermarkProgress: bridgeEvent<{ requestId: string; bytes: number; total: number }>(
    'local-watermark-progress',
  ),
};
