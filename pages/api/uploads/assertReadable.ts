import { UserRefusal } from '../../../contracts/errors/customerMessage';

/** Throws for a picked file that was moved, deleted or changed since, or whose drive is gone. */
export async function assertReadable(file: File): Promise<void> {
  try {
    await file.slice(0, 1).arrayBuffer();
  } catch (cause) {
    const text = `无法读取本地素材「${file.name}」。请检查原文件和所在磁盘，再重新选择这份素材。`;
    throw new UserRefusal(text, { cause });
  }
}
