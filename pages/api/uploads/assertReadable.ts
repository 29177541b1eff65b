import { UserRefusal } from '../../../contracts/errors/customerMessage';

/** How JPEG, PNG, WebP, GIF, BMP and AVIF begin. Chromium shows each of them, whatever its name. */
const PICTURE = /^(?:\xff\xd8\xff|\x89PNG|RIFF.{4}WEBP|GIF8|BM.{13}\0{3}|.{4}ftyp.*avi[fs])/s;

/**
 * Throws for a picked file that is empty, or that was moved, deleted or changed since, or whose drive is gone; also for
 * one that is a picture only by its name, as a renamed HEIC photo is. Support may need that very file, so it can be
 * attached to a ticket.
 */
export async function assertReadable(file: File, kind?: string): Promise<void> {
  if (file.size === 0) throw new UserRefusal(`素材「${file.name}」是空文件（0 字节），请更换后重试。`);
  let start: ArrayBuffer;
  try {
    start = await file.slice(0, 64).arrayBuffer();
  } catch (cause) {
    const text = `无法读取本地素材「${file.name}」。请检查原文件和所在磁盘，再重新选择这份素材。`;
    throw new UserRefusal(text, { cause });
  }
  if (kind === 'ticket_attachment' || !/^image\/(?:jpeg|png|webp)$/.test(file.type)) return;
  if (!PICTURE.test(String.fromCharCode(...new Uint8Array(start)))) {
    const text = `「${file.name}」无法识别为图片，可能是改了扩展名的 HEIC 照片。请另存为 JPG 后重新选择。`;
    throw new UserRefusal(text);
  }
}
