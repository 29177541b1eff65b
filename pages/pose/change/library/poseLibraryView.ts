import type { PoseTemplate } from '../../../../contracts/pose/poseAssets';
import { twoDigits } from '../../../../contracts/values/twoDigits';
import { POSE_FAMILIES } from '../../library/poseCategories';
import { type PosePreparationPhase, posePreparationPhase } from '../../mannequin/MannequinPreparation';
import type { PoseState } from '../store/PoseState';
import { poseSourceOfKey } from '../submit/poseSources';

/** Templates that the service has not named yet are called by their place in the list. */
export const poseTemplateTitle = ({ name }: PoseTemplate, index: number): string =>
  !name || name.includes('待标注') ? `姿势 ${twoDigits(index + 1)}` : name;

export interface PoseFilter {
  age: string;
  gender: string;
  family: string;
  view: string;
}

export const NO_POSE_FILTER: PoseFilter = { age: 'all', gender: 'all', family: 'all', view: 'all' };

export function matchesPoseFilter(
  template: PoseTemplate,
  { age, gender, family, view }: PoseFilter,
): boolean {
  const allows = (choice: string, value: string) => choice === 'all' || choice === value;
  const { subject } = template;
  const isAdult = subject === 'woman' || subject === 'man';
  const isPerson =
    age === 'child' ? subject === 'child' : (age === 'all' || isAdult) && allows(gender, subject);
  return isPerson && allows(family, template.family) && allows(view, template.view);
}

/** The families that occur, unknown ones first. */
export function poseFamilyOptions(templates: readonly PoseTemplate[]): { value: string; label: string }[] {
  const present = [...new Set(templates.map(({ family }) => family))].filter(Boolean);
  const unknown = present.filter((family) => !POSE_FAMILIES.some(({ value }) => value === family));
  return [
    { value: 'all', label: '全部' },
    ...unknown.map((family) => ({ value: family, label: family })),
    ...POSE_FAMILIES.filter(({ value }) => present.includes(value)),
  ];
}

/** A pose photo of the account; it can be selected once it has a receipt. */
export interface CustomPoseItem {
  referenceAssetId: string;
  receiptId?: string;
  name: string;
  previewUrl?: string;
  /** Shown while the service has given no preview yet. */
  file?: File;
  preparationState?: PosePreparationPhase;
  error?: string;
}

type OwnPoses = Pick<
  PoseState,
  | 'uploadedPoses'
  | 'readyPoses'
  | 'deletedAssetIds'
  | 'poseNames'
  | 'previews'
  | 'localUploads'
  | 'preparations'
>;

/** One item per photo, in the order of the uploads. */
export function mergeUploadedAndReadyPoses(state: OwnPoses): CustomPoseItem[] {
  const { uploadedPoses, readyPoses, poseNames, previews } = state;
  const assetIds = new Set([...uploadedPoses, ...readyPoses].map(({ referenceAssetId }) => referenceAssetId));
  const counts = { ready: 0, uploaded: 0 };
  return [...assetIds]
    .filter((id) => !state.deletedAssetIds.includes(id))
    .map((referenceAssetId) => {
      const isOwn = (item: { referenceAssetId?: string }) => item.referenceAssetId === referenceAssetId;
      const ready = readyPoses.findLast(isOwn);
      const entry = state.preparations.find(isOwn);
      const item = {
        referenceAssetId,
        previewUrl: uploadedPoses.find(isOwn)?.referencePreviewUrl ?? ready?.referencePreviewUrl,
        file: state.localUploads.find(isOwn)?.file,
        preparationState: entry && posePreparationPhase(entry),
      };
      counts[ready ? 'ready' : 'uploaded'] += 1;
      if (!ready) return { ...item, name: `上传图 ${counts.uploaded}` };
      const { receiptId } = ready;
      const { url = item.previewUrl, error } = previews[receiptId] ?? {};
      return {
        ...item,
        receiptId,
        name: poseNames[receiptId] ?? `我的姿势 ${counts.ready}`,
        previewUrl: url,
        error,
      };
    });
}

/** Title and picture of the selected key at a position. */
export function selectedPose(
  state: PoseState,
  key: string,
  position: number,
): { title: string; previewUrl?: string } {
  const { templateId, conditionReceiptId } = poseSourceOfKey(key);
  if (!templateId) {
    const own = mergeUploadedAndReadyPoses(state).find(({ receiptId }) => receiptId === conditionReceiptId);
    return { title: own?.name ?? `我的姿势 ${position + 1}`, previewUrl: own?.previewUrl };
  }
  const index = state.templates.findIndex((template) => template.templateId === templateId);
  const template = state.templates[index];
  if (!template) return { title: `姿势 ${position + 1}` };
  return { title: poseTemplateTitle(template, index), previewUrl: template.effectPreviewUrl };
}
