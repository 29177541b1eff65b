import type { PoseChangeMode, PoseHistoryItem, PoseTask } from '../../../../contracts/pose/PoseTask';
import type { PoseAsset, PoseTemplate } from '../../../../contracts/pose/poseAssets';
import type { PoseCapabilities, PoseSource } from '../../../../contracts/pose/poseRequests';
import type { RestoredSettings } from '../../../forms/batch/restoredSettings';
import { type Message, type MessageReason, noMessage } from '../../../ui/Tone';
import type { MannequinPreparation } from '../../mannequin/MannequinPreparation';
import type { ReadyMannequinPose } from '../library/studioListings';
import type { PoseSaveOutcome } from '../results/createPoseAutoSaver';
import type { SavedPoseTask } from '../results/savedPictures';
import type { PoseFolderBatch, PoseFolderJob } from '../submit/poseFolderBatch';
import type { PosePendingEntry } from '../submit/posePendingJournal';
import type { SmartPoseSource } from '../submit/poseSources';
import type { PoseFolderPhoto } from '../submit/scanPoseFolder';
import type { PosePress } from './lastPosePresses';
import type { OrderedPoses } from './poseDraft';

export type ModeAvailability = 'checking' | 'available' | 'unavailable' | 'error';

/** One request of a batch. Once it has a task, the task's own status rules the card. */
export interface PoseTaskCard {
  clientRequestId: string;
  source?: PoseSource;
  batchId: string;
  batchIndex: number;
  status: PoseFolderJob['status'] | PosePendingEntry['status'];
  mainTaskId?: string;
  error?: string;
  /** Of the error. */
  reason?: MessageReason;
  folderPhotoKey?: string;
  folderPhotoName?: string;
}

/** A pose photo that this page is uploading or converting. */
export interface LocalPoseUpload {
  id: string;
  file: File;
  status: string;
  referenceAssetId?: string;
  receiptId?: string;
}

export interface PoseLibraryDialogState {
  openedAt: number;
  /** The working selection, which counts only once it is confirmed. */
  selection: readonly string[];
  isLoadingTemplates: boolean;
  isLoadingUploads: boolean;
  templatesError: string;
  uploadsError: string;
}

export interface PoseSave {
  isSaving: boolean;
  message: PoseSaveOutcome;
  endedAt?: number;
}

export interface PoseState {
  active: boolean;
  /** One operation that blocks most controls. */
  busy: boolean;
  message: Message;
  outputDir: string;

  // The draft.
  mode: PoseChangeMode;
  availability: Readonly<Record<PoseChangeMode, ModeAvailability>>;
  /** Filtered to what can be requested. */
  capabilities: PoseCapabilities | null;
  isLoadingCapabilities: boolean;
  modelId: string;
  optionIndex: number;
  aspectRatio: string;
  count: number;
  smartSource: SmartPoseSource;
  textPrompt: string;
  photo: File | null;
  /** Of the uploaded `photo`; every later submission of that photo reuses it. */
  customerAssetId: string;
  isUploadingPhoto: boolean;
  /** Pose keys in the order of generation. */
  selection: readonly string[];
  /** How photos were last ordered. */
  presses: readonly PosePress[];
  /** When the form has ordered something. That is no news while it has some of those photos. */
  ownPresses: readonly number[];
  restored?: RestoredSettings<OrderedPoses>;
  /** The user has ordered something with the form's settings, or has declined others. */
  isInUse: boolean;

  // Folder batches.
  folderMode: boolean;
  folderPhotos: readonly PoseFolderPhoto[];
  isReadingFolder: boolean;
  plan: PoseFolderBatch | null;
  /** The last picked folder was not the plan's. */
  hasFolderMismatch: boolean;
  isPlanExhausted: boolean;

  // The library and the account's own poses.
  templates: readonly PoseTemplate[];
  readyPoses: readonly ReadyMannequinPose[];
  readyCursor: string;
  uploadedPoses: readonly PoseAsset[];
  uploadedCursor: string;
  isLoadingMore: boolean;
  dialog: PoseLibraryDialogState | null;
  localUploads: readonly LocalPoseUpload[];
  isUploadingPoses: boolean;
  preparations: readonly MannequinPreparation[];
  /** One of them has passed its window without becoming ready. */
  hasOverduePreparation: boolean;
  deletingAssetId: string;
  deletedAssetIds: readonly string[];
  /** These two by receipt id. */
  poseNames: Readonly<Record<string, string>>;
  previews: Readonly<Record<string, { url?: string; error?: string }>>;

  // Requests and their tasks.
  journal: readonly PosePendingEntry[];
  cards: readonly PoseTaskCard[];
  /** The newest snapshots, and the saves, by task id. */
  tasks: Readonly<Record<string, PoseTask>>;
  saves: Readonly<Record<string, PoseSave>>;
  /** Shown until the service has answered. By task id. */
  savedTasks: Readonly<Record<string, SavedPoseTask>>;
  /** A single text request, or a task picked from the history. */
  shownTaskId: string;
  history: readonly PoseHistoryItem[];
  historyCursor: string;
}

export const initialPoseState: PoseState = {
  active: false,
  busy: false,
  message: noMessage,
  outputDir: '',
  mode: 'image',
  availability: { smart: 'checking', text: 'checking', image: 'available' },
  capabilities: null,
  isLoadingCapabilities: false,
  modelId: '',
  optionIndex: 0,
  aspectRatio: '',
  count: 1,
  smartSource: 'system',
  textPrompt: '',
  photo: null,
  customerAssetId: '',
  isUploadingPhoto: false,
  selection: [],
  presses: [],
  ownPresses: [],
  isInUse: false,
  folderMode: false,
  folderPhotos: [],
  isReadingFolder: false,
  plan: null,
  hasFolderMismatch: false,
  isPlanExhausted: false,
  templates: [],
  readyPoses: [],
  readyCursor: '',
  uploadedPoses: [],
  uploadedCursor: '',
  isLoadingMore: false,
  dialog: null,
  localUploads: [],
  isUploadingPoses: false,
  preparations: [],
  hasOverduePreparation: false,
  deletingAssetId: '',
  deletedAssetIds: [],
  poseNames: {},
  previews: {},
  journal: [],
  cards: [],
  tasks: {},
  saves: {},
  savedTasks: {},
  shownTaskId: '',
  history: [],
  historyCursor: '',
};
