/*
 * Checks the images, videos and audios attached to a MiniMax H3 draft, names them for a request,
 * and handles a change between the two material modes. Unknown input goes through `readMaterials`
 * before it is checked. `checkH3Materials` adds to a collector owned by its caller, so the draft
 * check can mix these problems with its own, while `validateH3Materials` runs the same rules
 * alone. A mode change takes two steps: a plan that says whether to ask, and a resolution that
 * takes the answer.
 */
import { isPublicHttpUrl } from '../values/addresses';
import { isSafeAssetId } from '../values/ids';
import { asPlainObject, isPlainObject } from '../values/records';
import { DraftProblems, type DraftValidation } from './DraftProblems';
import { H3_IMAGE_ROLES } from './minimaxH3Schema';

export type H3MaterialMode = 'frames' | 'references';

/**
 * `readMaterials` casts to this type without checking members, so at run time any of them may be
 * missing or of another type. Code that reads a material has to allow for that.
 */
export interface H3Material {
  role: 'first_frame' | 'last_frame' | 'reference_image' | 'reference_video' | 'reference_audio';
  status: 'local' | 'uploading' | 'ready' | 'failed';
  /** The picked `File`, while the material is local. */
  file?: { name: string; type: string };
  asset_id?: string;
  image_id?: string;
  url?: string;
}

export interface H3CheckOptions {
  /** Files that are not uploaded yet count as valid: for the form, never for a request. */
  allowLocal?: boolean;
}

/**
 * This is also the list of known roles: a role without a row here is reported as invalid. Each
 * role name becomes part of its limit code, as in `reference_image_limit`.
 */
const ROLE_LIMITS = [
  { role: 'first_frame', most: 1, message: '首帧最多只能上传 1 张' },
  { role: 'last_frame', most: 1, message: '尾帧最多只能上传 1 张' },
  { role: 'reference_image', most: 9, message: '普通参考图最多 9 张，不能添加第10张' },
  { role: 'reference_video', most: 3, message: '参考视频最多 3 个' },
  { role: 'reference_audio', most: 3, message: '参考音频最多 3 个' },
];

/** Drafts come from storage too, so their materials may be anything. */
export const readMaterials = (value: unknown): H3Material[] =>
  (Array.isArray(value) ? value.map(asPlainObject) : []) as unknown as H3Material[];

/**
 * Empty text and values that are not text count as absent.
 */
const referenceFields = (material: H3Material) =>
  (['asset_id', 'image_id', 'url'] as const).filter(
    (name) => typeof material[name] === 'string' && material[name] !== '',
  );

/** How a request names a material that passed the check. */
export const materialReference = (material: H3Material): Pick<H3Material, 'asset_id' | 'image_id' | 'url'> =>
  Object.fromEntries(referenceFields(material).map((name) => [name, material[name]]));

function isSafeMaterialReference(material: H3Material): boolean {
  const [name, ...more] = referenceFields(material);
  // Exactly one reference is allowed. An asset id together with a URL is refused, because it would
  // be unclear which one names the material.
  if (!name || more.length > 0) return false;
  if (name === 'url') return isPublicHttpUrl(material.url ?? '');
  const isMedia = material.role === 'reference_video' || material.role === 'reference_audio';
  // An image id can't stand for a video or an audio, even when its form is valid.
  return isSafeAssetId(material[name]) && !(name === 'image_id' && isMedia);
}

function isUsableLocalFile({ role, file, asset_id, image_id, url }: H3Material): boolean {
  const type = String(file?.type);
  // A `File` that went through storage comes back as a plain record, without its bytes.
  if (!file?.name || isPlainObject(file) || asset_id || image_id) return false;
  // A local material may carry a preview address, but just a `blob:` one.
  if (url && !String(url).startsWith('blob:')) return false;
  if (H3_IMAGE_ROLES.includes(role)) return ['image/jpeg', 'image/png', 'image/webp'].includes(type);
  // The first part of the file type must fit the role: `audio/wav` gives `reference_audio`,
  // whatever the part after the slash.
  return `reference_${type.split('/')[0]}` === role;
}

export function checkH3Materials(
  problems: DraftProblems,
  mode: unknown,
  materials: H3Material[],
  { allowLocal }: H3CheckOptions,
): void {
  // The mix rule below needs a known mode, so a wrong mode is the one problem reported.
  if (mode !== 'frames' && mode !== 'references') {
    problems.add('material_mode_invalid', '素材模式无效');
    return;
  }
  const counts = ROLE_LIMITS.map((limit) => ({
    ...limit,
    count: materials.filter(({ role }) => role === limit.role).length,
  }));
  if (materials.some(({ role }) => !ROLE_LIMITS.some((limit) => limit.role === role))) {
    problems.add('material_role_invalid', '素材角色无效');
  }
  for (const { role, most, message, count } of counts)
    if (count > most) problems.add(`${role}_limit`, message);
  // Compares two yes-or-no answers: is this a frame role, and is this the frames mode? A
  // `reference_video` in frames mode gives false against true, which is a conflict. Unknown roles
  // have no count here and are reported above.
  if (counts.some(({ role, count }) => count > 0 && role.endsWith('_frame') !== (mode === 'frames'))) {
    const message =
      mode === 'frames' ? '首尾帧模式不能包含参考图片、视频或音频' : '多模态参考模式不能包含首尾帧';
    problems.add('material_mode_conflict', message);
  }
  for (const material of materials) {
    const { status } = material;
    // Without `allowLocal`, a local material falls to the last branch, because its status is not
    // `ready`, and is reported as an invalid reference.
    if (status === 'local' && allowLocal) {
      if (!isUsableLocalFile(material))
        problems.add('material_local_invalid', '本地素材文件无效或类型不受支持');
    } else if (status === 'uploading') problems.add('material_uploading', '素材仍在上传，请等待上传完成');
    else if (status === 'failed') problems.add('material_failed', '存在上传失败的素材，请删除或重新上传');
    else if (status !== 'ready' || !isSafeMaterialReference(material)) {
      problems.add('material_reference_invalid', '素材必须使用服务端 ID 或安全的 HTTP(S) 地址');
    }
  }
}

export function validateH3Materials(
  mode: unknown,
  materials: unknown,
  options: H3CheckOptions = {},
): DraftValidation {
  const problems = new DraftProblems();
  checkH3Materials(problems, mode, readMaterials(materials), options);
  return problems.validation;
}

interface MaterialModeSwitch<Material> {
  currentMode: H3MaterialMode;
  targetMode: H3MaterialMode;
  materials: Material[];
  /** The switch would drop materials. */
  needsConfirmation: boolean;
}

/**
 * Changes nothing by itself. The plan keeps the given list, so resolving it later uses the
 * materials from the time of planning.
 */
export function planMaterialModeSwitch<Material>(
  currentMode: H3MaterialMode,
  targetMode: H3MaterialMode,
  materials: Material[],
): MaterialModeSwitch<Material> {
  return {
    currentMode,
    targetMode,
    materials,
    needsConfirmation: currentMode !== targetMode && materials.length > 0,
  };
}

export function resolveMaterialModeSwitch<Material>(
  plan: MaterialModeSwitch<Material>,
  confirmed: boolean,
): { mode: H3MaterialMode; materials: Material[] } {
  // The answer matters just when confirmation was needed: an empty list moves from frames to
  // references even if `confirmed` is false.
  const stays = plan.currentMode === plan.targetMode || (plan.needsConfirmation && !confirmed);
  // A real switch empties the list, since the roles of one mode are not allowed in the other.
  return stays
    ? { mode: plan.currentMode, materials: plan.materials }
    : { mode: plan.targetMode, materials: [] };
}
