import type {
  EcommerceSetCapabilities,
  SetFormat,
  SetModel,
} from '../../../contracts/ecommerce-set/setModels';
import { defaultSetItems, type SetMode } from '../../../contracts/ecommerce-set/setModes';
import type {
  SetPlan,
  SetReferenceRole,
  UnnumberedReference,
} from '../../../contracts/ecommerce-set/setReferences';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { OrderPlan } from '../../tasks/generation-v2/planOrder';
import { emptyState, type WorkflowState } from '../../tasks/generation-v2/WorkflowState';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { type Message, noMessage } from '../../ui/Tone';
import type { SetView } from '../records/setRecordView';
import type { EcommerceSetPendingRequest } from '../requests/EcommerceSetPendingRequest';
import type { ModePlan } from './modePlans';

export interface AnalysisBasis {
  photos: readonly string[];
  notes: string;
}

export interface SetDesignerState extends SetPlan, SetView {
  ownerKey: string;
  businessMode: BusinessMode;
  mode: SetMode;
  count: number;
  ratio: string;
  model: SetModel;
  resolution: string;
  format: SetFormat;
  outputDir: string;
  notes: string;
  /** The rows beyond the current count. */
  hiddenItems: readonly EcommerceSetItem[];
  /** The rows of the other kind of set. */
  otherPlan: ModePlan | null;
  /** What each photo was last used as, by its `fileAddress`. */
  photoRoles: Readonly<Record<string, SetReferenceRole>>;
  /**
   * The photos with those that were deleted since the last order, and all texts with the ids of the photos that they name,
   * by their places. Not stored: after a restart, photos keep their order.
   */
  deleted: { photos: readonly UnnumberedReference[]; texts: Readonly<Record<string, string>> } | null;
  /** What the photos of each analysis under way are called by now, in its order and each after a slash, by its request's id. */
  askedPhotos: Readonly<Record<string, string>>;
  /** References or notes differ from those of the analysis. */
  isStale: boolean;
  /** Those of the analysis in use. */
  analysedFor: AnalysisBasis | null;
  /** When each row was last ordered, or the analysis began that filled it, by image index. */
  takenAt: Readonly<Record<number, number>>;
  /** What became of an analysis that went on beside a later request. */
  analysisNotice: Message;
  capabilities: EcommerceSetCapabilities;

  isUploading: boolean;
  uploadNotice: Message;

  pending: EcommerceSetPendingRequest | null;
  parked: readonly EcommerceSetPendingRequest[];
  /** The id of the analysis, set or image that is being sent. One at a time. */
  submissionGuard: string;
  /** The redo keys of the images that are being redone. */
  redoing: readonly string[];
  /** What the press asked for whose requests are being sent. The form shows it, not what is left of it. */
  pressed: OrderPlan | null;
  /** The runner that sends one generation-v2 request per image. */
  poster: WorkflowState;
  /** The runner that follows whole-set requests of earlier versions. */
  wholeSet: WorkflowState;
  /** Why the last press sent nothing, or left generation-v2 requests unsent. */
  quoteFailure: Message;

  /** The designer's records in the task list, last changed first. */
  records: readonly GenerationTask[];
  currentSetId: string;
  /** The set to which the form's last order belongs, and the product photo of that order. */
  lastOrder: { setId: string; photo: string } | null;
  /** The current set as its records last described it. */
  lastView: SetView | null;
  isSaving: boolean;
  isResaving: boolean;
  saveNotice: (Message & { setId: string }) | null;
}

export const noCurrentSet = { currentSetId: '', lastView: null, results: {}, spec: null } as const;

export const initialDesignerState = (ownerKey: string, businessMode: BusinessMode): SetDesignerState => ({
  ownerKey,
  businessMode,
  mode: 'detail_page_set',
  count: 4,
  ratio: '4:5',
  model: 'image_gpt',
  resolution: '1K',
  format: 'jpeg',
  outputDir: '',
  notes: '',
  items: defaultSetItems('detail_page_set', 4, '4:5'),
  hiddenItems: [],
  otherPlan: null,
  photoRoles: {},
  deleted: null,
  askedPhotos: {},
  references: [],
  analysisId: '',
  analysisPrompts: {},
  isStale: false,
  analysedFor: null,
  takenAt: {},
  analysisNotice: noMessage,
  capabilities: {},
  isUploading: false,
  uploadNotice: noMessage,
  pending: null,
  parked: [],
  submissionGuard: '',
  redoing: [],
  pressed: null,
  poster: emptyState,
  wholeSet: emptyState,
  quoteFailure: noMessage,
  records: [],
  ...noCurrentSet,
  lastOrder: null,
  phase: 'idle',
  statusLine: '',
  isSaving: false,
  isResaving: false,
  saveNotice: null,
});
