import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import { isPosePhotoSize, POSE_PHOTO_TYPES } from '../../../../contracts/pose/poseAssets';
import { assertReadable } from '../../../api/uploads/assertReadable';
import { runWithConcurrency } from '../../../base/runWithConcurrency';
import { sha256Hex } from '../../../base/sha256Hex';

/** What a stored plan knows of a photo. */
export interface PoseFolderPhotoFacts {
  /** The path, "#" and the occurrence of that path in the pick. */
  key: string;
  path: string;
  name: string;
  size: number;
  type: string;
  sha256: string;
}

export interface PoseFolderPhoto extends PoseFolderPhotoFacts {
  file: File;
}

/**
 * Of any format and size, directly in the picked folder. A Mac adds a hidden file to each photo on a drive, with the
 * photo's extension.
 */
export const isFolderPicture = ({ webkitRelativePath, type, name }: File): boolean =>
  webkitRelativePath.split('/').length === 2 && type.startsWith('image/') && !name.startsWith('.');

/** The model photos that lie directly in a picked folder. */
export async function scanPoseFolder(files: readonly File[]): Promise<PoseFolderPhoto[]> {
  const usable = files.filter(
    (file) => isFolderPicture(file) && POSE_PHOTO_TYPES.includes(file.type) && isPosePhotoSize(file.size),
  );
  if (usable.length === 0) {
    throw new UserRefusal('文件夹内没有可用的 JPEG、PNG 或 AVIF 模特图（单张须不超过 20 MiB）');
  }
  const occurrences = new Map<string, number>();
  const scan = async (file: File): Promise<PoseFolderPhoto> => {
    const { webkitRelativePath: path, name, size, type } = file;
    const occurrence = (occurrences.get(path) ?? 0) + 1;
    occurrences.set(path, occurrence);
    await assertReadable(file);
    const sha256 = await sha256Hex(await file.arrayBuffer());
    return { key: `${path}#${occurrence}`, path, name, size, type, sha256, file };
  };
  return runWithConcurrency(usable, scan, { concurrency: 5 });
}
