import { UserRefusal } from '../../../contracts/errors/customerMessage';

/** Throws for a picked file that is empty, or that was moved, deleted or changed since, or whose drive is gone. */
export async function assertReadable(file: File): Promise<void> {
  if (file.size === 0) throw new UserRefusal(`素材「${file.name}」是空文件（0 字节），请更换后重试。`);
  try {
    await file.slice(0, 1).arrayBuffer();
  } catch (cause) {
    const text = `无法读取本地素材「${file.name}」。请检查原文件和所在磁盘，再重新选择这份素材。`;
    throw new UserRefusal(text, { cause });
  }
}
