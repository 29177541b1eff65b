import {
  MAX_SET_REFERENCES,
  productTokens,
  renumberReferences,
  type SetReferenceRole,
  type UnnumberedReference,
} from '../../../contracts/ecommerce-set/setReferences';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { surroundings } from '../../base/surroundings';
import type { LocalAssetItem } from '../../library/localAssets';
import { fileAddress } from '../../tasks/records/requestKey';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import { smallCopy } from '../../ui/smallCopy';
import { noMessage } from '../../ui/Tone';
import type { SetDesigner } from '../state/SetDesigner';
import { DRAFT_RESTORED_MESSAGE } from '../state/setMessages';
import { changeAnalysed } from './formActions';
import { withDeletedPhotos, withReferences } from './renamePhotos';
import { libraryFileAddress, libraryReference, uploadReferenceImage } from './uploadReferences';

export function releaseThumbnail({ thumbnailUrl }: UnnumberedReference): void {
  if (thumbnailUrl.startsWith('blob:')) URL.revokeObjectURL(thumbnailUrl);
}

const MOST_ROLES = 2 * MAX_SET_REFERENCES;

function changeReferences(
  designer: SetDesigner,
  references: readonly UnnumberedReference[],
  all?: readonly UnnumberedReference[],
): void {
  const kept = renumberReferences(references.slice(0, MAX_SET_REFERENCES));
  // A photo that the user has removed comes back as a new one.
  const shown = new Set(designer.state.references.map(({ file }) => file));
  const roles = [
    ...Object.entries(designer.state.photoRoles).filter(([file]) => !shown.has(file)),
    ...kept.map(({ file, role }) => [file, role]),
  ];
  designer.set({ photoRoles: Object.fromEntries(roles.slice(-MOST_ROLES)) });
  const isShown = (old: UnnumberedReference) => kept.some((now) => now.thumbnailUrl === old.thumbnailUrl);
  designer.state.references.filter((old) => !isShown(old)).forEach(releaseThumbnail);
  changeAnalysed(designer, withReferences(designer.state, kept, all));
  // It asks for the photos.
  if (designer.state.statusLine === DRAFT_RESTORED_MESSAGE) designer.say('');
}

export const UPLOADING_MESSAGE = '正在上传其他图片，请稍后再添加';

const refuse = (designer: SetDesigner, text: string): void =>
  designer.set({ uploadNotice: { text, tone: 'error' } });

/**
 * One upload at a time, all or nothing. `apply` runs only while the page is current and returns the notice. Resolves
 * to the failure's text, which is empty when there was none.
 */
async function withUploadLock<Result>(
  designer: SetDesigner,
  upload: (isCurrent: () => boolean) => Promise<Result>,
  apply: (result: Result) => string,
): Promise<string> {
  if (designer.state.isUploading) {
    refuse(designer, UPLOADING_MESSAGE);
    return UPLOADING_MESSAGE;
  }
  const isCurrent = designer.beginOperation();
  designer.set({ isUploading: true, uploadNotice: noMessage });
  try {
    const result = await upload(isCurrent);
    if (isCurrent()) designer.set({ uploadNotice: { text: apply(result), tone: 'neutral' } });
    return '';
  } catch (error) {
    const { text } = failureMessage(error);
    // Also of a library dialog, which may be closed by now.
    refuse(designer, text);
    return text;
  } finally {
    designer.set({ isUploading: false });
  }
}

/** Uploads a picked photo as it is. Its cards and chips show a small copy, since large photos would hold up the window. */
async function uploadPicked({ api }: SetDesigner, file: File, role: SetReferenceRole) {
  const [image, thumbnail] = await Promise.all([uploadReferenceImage(api, file, role), smallCopy(file)]);
  return { file, role, image, thumbnail };
}

const pickedFileFields = ({ file, image, thumbnail }: Awaited<ReturnType<typeof uploadPicked>>) =>
  ({
    ...image,
    fileName: file.name,
    file: fileAddress(file),
    source: 'upload',
    thumbnailUrl: URL.createObjectURL(thumbnail),
  }) as const;

const hasProduct = (designer: SetDesigner): boolean => productTokens(designer.state.references).length > 0;

/**
 * The first file becomes a product image when that is asked for, or when the list has none. Photos that were there
 * before a restart keep their roles, which are part of the requests.
 */
function rolesFor(
  designer: SetDesigner,
  addresses: readonly string[],
  askedRole: 'product' | 'reference',
): SetReferenceRole[] {
  const before = addresses.map((file) => designer.state.photoRoles[file]);
  const hasOther = hasProduct(designer);
  const isUsable = hasOther || before.includes('product');
  const firstRole = hasOther ? askedRole : 'product';
  return before.map((role, place) => (isUsable && role) || (place === 0 ? firstRole : 'reference'));
}

/**
 * A deleted photo that is added again takes its old place, and the next product photo that of the deleted one, also in
 * the texts.
 */
function addReferences(designer: SetDesigner, added: readonly UnnumberedReference[]): void {
  const shown = new Set(designer.state.references.map(({ id }) => id));
  let all = withDeletedPhotos(designer.state);
  for (const photo of added) {
    const deleted = all.filter(({ id }) => !shown.has(id));
    const old =
      deleted.find(({ file }) => file === photo.file) ??
      deleted.find(({ role }) => role === 'product' && photo.role === role);
    const id = old?.id ?? photo.id;
    shown.add(id);
    all = old ? all.map((other) => (other === old ? { ...photo, id } : other)) : [...all, photo];
  }
  changeReferences(
    designer,
    all.filter(({ id }) => shown.has(id)),
    all,
  );
}

export async function uploadSetReferences(
  designer: SetDesigner,
  picked: readonly File[],
  askedRole: 'product' | 'reference' = 'product',
): Promise<void> {
  const files = acceptedImageFiles(picked);
  const { length } = designer.state.references;
  const room = MAX_SET_REFERENCES - length;
  if (!designer.isSignedIn) return refuse(designer, '请先登录Orvanta');
  if (files.length === 0) return refuse(designer, '请上传 JPG、PNG 或 WEBP 图片，最多 5 张');
  if (files.length > room)
    return refuse(designer, `最多 5 张图片，当前已有 ${length} 张，还可添加 ${room} 张`);
  const roles = rolesFor(designer, files.map(fileAddress), askedRole);
  await withUploadLock(
    designer,
    () => Promise.all(files.map((file, place) => uploadPicked(designer, file, roles[place] ?? 'reference'))),
    (uploads) => {
      const added = uploads.map((upload) => ({
        id: surroundings.randomUuid(),
        role: upload.role,
        ...pickedFileFields(upload),
      }));
      addReferences(designer, added);
      const skipped = picked.length - files.length;
      const note = skipped > 0 ? `，已跳过 ${skipped} 个文件：仅支持 JPG / PNG / WEBP` : '';
      return `已上传 ${added.length} 张图片${note}`;
    },
  );
}

function changeReference(designer: SetDesigner, id: string, changes: Partial<UnnumberedReference>): void {
  const { references } = designer.state;
  changeReferences(
    designer,
    references.map((reference) => (reference.id === id ? { ...reference, ...changes } : reference)),
  );
}

export async function replaceSetReference(
  designer: SetDesigner,
  id: string,
  picked: readonly File[],
): Promise<void> {
  const target = designer.state.references.find((reference) => reference.id === id);
  const [file] = acceptedImageFiles(picked);
  if (!target) return;
  if (!file) return refuse(designer, '替换图片仅支持 JPG、PNG 或 WEBP');
  await withUploadLock(
    designer,
    () => uploadPicked(designer, file, target.role),
    (upload) => {
      // Removed meanwhile.
      if (!designer.state.references.some((reference) => reference.id === id)) return '';
      changeReference(designer, id, pickedFileFields(upload));
      return '已替换图片';
    },
  );
}

/** Resolves to what the library dialog should say; empty when all were added. */
export async function addLibraryReferences(
  designer: SetDesigner,
  assets: readonly LocalAssetItem[],
): Promise<string> {
  if (designer.state.references.length + assets.length > MAX_SET_REFERENCES) {
    return '最多 5 张图片，请减少选择数量';
  }
  const roles = rolesFor(designer, assets.map(libraryFileAddress), 'reference');
  const upload = async (isCurrent: () => boolean) => {
    const added: UnnumberedReference[] = [];
    for (const [place, asset] of assets.entries()) {
      if (!isCurrent()) break;
      added.push(await libraryReference(designer.api, asset, roles[place] ?? 'reference'));
    }
    return added;
  };
  return withUploadLock(designer, upload, (added) => {
    addReferences(designer, added);
    return `已从资产库添加 ${added.length} 张图片`;
  });
}

export function removeReference(designer: SetDesigner, id: string): void {
  changeReferences(
    designer,
    designer.state.references.filter((reference) => reference.id !== id),
  );
  // There is room again.
  designer.set({ uploadNotice: noMessage });
}

export function setReferenceRole(designer: SetDesigner, id: string, role: SetReferenceRole): void {
  changeReference(designer, id, { role });
  if (role === 'product') designer.set({ deleted: null });
}
