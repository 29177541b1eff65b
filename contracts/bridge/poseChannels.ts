import type { PoseAssetKind, PoseUploadReceipt } from '../pose/poseAssets';
import { channel } from './channel';

export interface PoseUploadRequest {
  kind: PoseAssetKind;
  filename: string;
  mime: string;
  bytes: Uint8Array;
}

export type MannequinDownloadRequest =
  { source: 'custom'; conditionReceiptId: string } | { source: 'template'; templateId: string };

export interface PosePhoto {
  bytes: Uint8Array;
}

export interface PosePhotoFacts {
  /** As the photo is shown, after its orientation is applied. */
  width: number;
  height: number;
  format: string;
}

export interface PoseAssessment {
  usable: boolean;
  reason?: 'too_small' | 'no_depth_contrast';
}

export interface PoseDepthMap {
  /** A greyscale PNG; near is bright. */
  bytes: Uint8Array;
  width: number;
  height: number;
  modelSha256: string;
}

/** All of them act for the login that is bound to the main window, and reject with a code. */
export const poseChannels = {
  poseUploadAsset: channel<(request: PoseUploadRequest) => PoseUploadReceipt>('pose-asset-upload'),
  poseDownloadAsset: channel<(request: { assetId: string }) => Uint8Array>('pose-asset-download'),
  poseDownloadTemplate: channel<(request: { templateId: string }) => Uint8Array>('pose-template-download'),
  poseDownloadMannequin:
    channel<(request: MannequinDownloadRequest) => Uint8Array>('pose-mannequin-download'),
  poseInspect: channel<(photo: PosePhoto) => PosePhotoFacts>('pose-inspect'),
  poseAssess: channel<(photo: PosePhoto) => PoseAssessment>('pose-assess'),
  posePrepareDepth: channel<(photo: PosePhoto) => PoseDepthMap>('pose-prepare-depth'),
};
