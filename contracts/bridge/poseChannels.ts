import { channel, type Later } from './channel';

export const poseChannels = {
  poseUploadAsset: channel<(request: Later) => Later>('pose-asset-upload'),
  poseDownloadAsset: channel<(request: Later) => Uint8Array>('pose-asset-download'),
  poseDownloadTemplate: channel<(request: Later) => Later>('pose-template-download'),
  poseDownloadMannequin: channel<(request: Later) => Uint8Array>('pose-mannequin-download'),
  poseInspect: channel<(request: Later) => Later>('pose-inspect'),
  poseAssess: channel<(request: Later) => Later>('pose-assess'),
  posePrepareDepth: channel<(request: Later) => Later>('pose-prepare-depth'),
};
