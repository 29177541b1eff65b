import type { LocalAssetItem } from '../../library/localAssets';
import { type BatchState, initialBatchState } from '../BatchWorkspace';
import type { FaceBox } from '../detection/faceBoxes';
import type { OutfitPoseGroups } from '../detection/groupPosesBySignature';
import type { OutfitPair } from './allocateOutfitPairs';
import type { OutfitSettings } from './buildOutfitTaskDraft';

/** Base photos have the kind `model`. */
export type MaterialKind = 'garment' | 'model' | 'face';

export interface StoredMaterial {
  /** The kind, a colon and the asset id. */
  id: string;
  assetId: string;
  name: string;
  kind: MaterialKind;
}

export interface OutfitMaterial extends StoredMaterial {
  asset: LocalAssetItem;
}

export interface OutfitMaskedBase {
  file: File;
  previewUrl: string;
  boxes: readonly FaceBox[];
  needsReview: boolean;
}

type ById<Value> = Readonly<Record<string, Value>>;

export interface OutfitState extends BatchState {
  readonly face: OutfitMaterial | null;
  /** The draft's face photo when it has left the library. */
  readonly missingFace: StoredMaterial | null;
  readonly garments: readonly OutfitMaterial[];
  readonly models: readonly OutfitMaterial[];
  readonly settings: OutfitSettings;

  /** By base photo, while a face is chosen; `failed` when automatic masking found nothing. */
  readonly masks: ById<OutfitMaskedBase | 'failed'>;
  readonly manualBoxes: ById<readonly FaceBox[]>;

  readonly quantities: ById<number>;
  readonly avoidDuplicatePoses: boolean;
  readonly poseGroups: OutfitPoseGroups;
  readonly pairs: readonly OutfitPair[];
  /** `manual` pairs come only from old drafts; their counts are the quantities. */
  readonly allocationMode: 'auto' | 'manual';
  readonly allocationDirty: boolean;
  readonly allocationBatchId: string;
  readonly allocationWarnings: readonly string[];
}

export type OutfitChanges = Partial<OutfitState>;

export const initialOutfitState: OutfitState = {
  ...initialBatchState,
  face: null,
  missingFace: null,
  garments: [],
  models: [],
  settings: { model: 'image_gpt_2_5', resolution: '1K', ratio: '3:4', requirements: '' },
  masks: {},
  manualBoxes: {},
  quantities: {},
  avoidDuplicatePoses: false,
  poseGroups: {},
  pairs: [],
  allocationMode: 'auto',
  allocationDirty: false,
  allocationBatchId: '',
  allocationWarnings: [],
};

export const maskedBase = (
  { masks }: Pick<OutfitState, 'masks'>,
  id: string,
): OutfitMaskedBase | undefined => (masks[id] === 'failed' ? undefined : masks[id]);
