import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { UserRefusal } from '../../contracts/errors/customerMessage';
import { detectImageExtension, readSignature } from './fileSignatures';

/** The system chooses the program by extension, so only picture extensions are safe to open. */
const imageNames = /^\.(?:png|jpe?g|jfif|webp|gif|bmp|tiff?|avif|hei[cf])$/i;

/** Checks that a path is a picture. Its errors are worded for the user. */
export async function inspectLocalImageFile(
  path: string,
  maxBytes: number,
  { requireSafeExtension = false } = {},
): Promise<{ extension: string }> {
  const file = await stat(path).catch(() => null);
  if (!file?.isFile()) throw new UserRefusal('图片文件不存在或已被移动');
  if (file.size > maxBytes) {
    throw new UserRefusal(`图片超过 ${Math.floor(maxBytes / 1024 / 1024)} MB，无法处理`);
  }
  const extension = detectImageExtension(
    await readSignature(path).catch(() => {
      throw new UserRefusal('图片文件无法读取，请检查文件权限');
    }),
  );
  if (!extension) throw new UserRefusal('该文件不是受支持的图片');
  if (requireSafeExtension && !imageNames.test(extname(path))) {
    throw new UserRefusal('该文件的扩展名不是图片格式，无法直接打开');
  }
  return { extension };
}
