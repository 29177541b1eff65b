import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ApiClient } from '../../api/ApiClient';
import { uploadFiles } from '../../api/uploads/uploads';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import type { BatchOrder } from '../batchPictures';
import {
  buildOutfitTaskDraft,
  type OutfitReference,
  type OutfitTask,
  type OutfitTaskInput,
} from './buildOutfitTaskDraft';
import type { MaterialFiles } from './MaterialFiles';
import { maskedBase, type OutfitMaterial, type OutfitState } from './OutfitState';

interface BatchContext extends Pick<OutfitTaskInput, 'businessMode' | 'session' | 'outputDir'> {
  apiClient: ApiClient;
  files: MaterialFiles;
  assertCurrent(): void;
}

function usedMaterials({ pairs, garments, models }: OutfitState): OutfitMaterial[] {
  const ids = new Set(pairs.flatMap(({ garmentId, modelId }) => [garmentId, modelId]));
  return [...garments, ...models].filter(({ id }) => ids.has(id));
}

const maskRefusal = ({ name }: OutfitMaterial) => `请先完成底图「${name}」的人脸打码`;

function maskedFileOf(state: OutfitState, id: string): File | undefined {
  const mask = maskedBase(state, id);
  return mask?.needsReview ? undefined : mask?.file;
}

/** When masks have changed since a press was refused for want of one: what still stands in the way of the next press. */
export function nextMaskRefusal(state: OutfitState, before: OutfitState): string | undefined {
  const isRefused = before.models.some((photo) => maskRefusal(photo) === before.message.text);
  if (state.masks === before.masks || !isRefused) return undefined;
  // Each press draws from all of them.
  const next = state.face && state.models.find(({ id }) => !maskedFileOf(state, id));
  return next ? maskRefusal(next) : '';
}

/** The masked files that are uploaded in place of materials. With a face, no base photo may leave unmasked. */
export async function planMaskedUploads(
  state: OutfitState,
  { files, assertCurrent }: BatchContext,
): Promise<Map<string, File>> {
  const plan = new Map<string, File>();
  if (!state.face) return plan;
  const used = usedMaterials(state);
  const maskedFile = (photo: OutfitMaterial) => {
    const file = maskedFileOf(state, photo.id);
    if (!file) throw new UserRefusal(maskRefusal(photo));
    return file;
  };
  const sameBasePhoto = async ({ asset }: OutfitMaterial) => {
    for (const photo of state.models) {
      const isSame = await files.isSameImage(asset, photo.asset);
      assertCurrent();
      if (isSame) return photo;
    }
    return undefined;
  };

  for (const photo of used.filter(({ kind }) => kind === 'model')) plan.set(photo.id, maskedFile(photo));
  if (await sameBasePhoto(state.face))
    throw new UserRefusal('指定脸和底图用了同一张原图，请为图一另选一张清晰脸照');
  for (const garment of used.filter(({ kind }) => kind === 'garment')) {
    const photo = await sameBasePhoto(garment);
    if (photo) plan.set(garment.id, maskedFile(photo));
  }
  return plan;
}

/** Uploads the materials that the allocated pairs use, and builds one unsent task a pair, each for the picture at its place. */
export async function buildOutfitBatch(
  state: OutfitState,
  plan: ReadonlyMap<string, File>,
  context: BatchContext,
  pictures: BatchOrder['pictures'],
): Promise<OutfitTask[]> {
  const { pairs, face, settings, allocationBatchId: batchId } = state;
  const { apiClient, files, assertCurrent, businessMode, session, outputDir } = context;
  const used = usedMaterials(state);

  const upload = async ({ id, name, kind, asset }: OutfitMaterial): Promise<OutfitReference> => {
    const file = plan.get(id) ?? (await files.read(asset));
    assertCurrent();
    const [url = ''] = await uploadFiles(apiClient, [file], kind === 'garment' ? 'product' : 'reference');
    if (!/^https:\/\//i.test(url)) throw new UserRefusal('素材上传未返回有效云端地址，此批尚未提交');
    return { id, name, url };
  };
  const uploaded = await runWithConcurrency(face ? [...used, face] : used, upload, { assertCurrent });
  const reference = (id: string) => {
    const found = uploaded.find((material) => material.id === id);
    if (!found) throw new UserRefusal('配对素材已变化，请重新确认');
    return found;
  };

  return pairs.map((pair, motionIndex) =>
    buildOutfitTaskDraft({
      id: pictures[motionIndex]?.id ?? '',
      batchId,
      pair,
      garment: reference(pair.garmentId),
      garmentOutputNumber: pictures[motionIndex]?.number,
      model: reference(pair.modelId),
      face: face ? reference(face.id) : undefined,
      businessMode,
      session,
      settings,
      motionIndex,
      outputDir,
    }),
  );
}
