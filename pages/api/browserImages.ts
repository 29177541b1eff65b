import { UserRefusal } from '../../contracts/errors/customerMessage';
import { parsePixelSize } from '../../contracts/values/pixelSizes';

export async function loadBrowserImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = address;
  try {
    await image.decode();
    return image;
  } catch {
    throw new UserRefusal('结果图片读取失败，请稍后重试');
  }
}

/** Runs `step` with the decoded picture, and revokes its object URL afterwards. */
export async function withImageOf<Result>(
  bytes: Blob,
  step: (image: HTMLImageElement) => Result | Promise<Result>,
): Promise<Result> {
  const address = URL.createObjectURL(bytes);
  try {
    return await step(await loadBrowserImage(address));
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** Null when the browser provides no 2D context. */
export function drawingSurface(width: number, height: number): CanvasRenderingContext2D | null {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  return canvas.getContext('2d');
}

/** A white surface: what is transparent in a picture would turn black in a JPEG. */
export function whiteSurface(width: number, height: number): CanvasRenderingContext2D | null {
  const surface = drawingSurface(width, height);
  if (!surface) return null;
  surface.fillStyle = '#fff';
  surface.fillRect(0, 0, width, height);
  return surface;
}

/** Downloads through the host, because results are on other origins. */
export async function downloadResultImage(address: string): Promise<Blob> {
  let isOffline = false;
  if (globalThis.orvanta) {
    const result = await orvanta.downloadBinary({ url: address, expected: 'result' });
    if (result.ok)
      return new Blob([new Uint8Array(result.bytes)], { type: result.contentType || 'image/png' });
    isOffline = result.statusText === 'download-error';
  } else {
    const reply = await fetch(address).catch(() => null);
    if (reply?.ok) return reply.blob();
  }
  throw new UserRefusal('结果下载失败，请稍后重试', { reason: isOffline ? 'offline' : 'refused' });
}

/** Also reads data URLs, which the page's own slicing produces. */
export async function resultImageBlob(address: string): Promise<Blob> {
  if (!/^data:/i.test(address)) return downloadResultImage(address);
  try {
    return await (await fetch(address)).blob();
  } catch {
    throw new UserRefusal('结果图片读取失败，请稍后重试');
  }
}

/**
 * The picture centred on white in exactly the size; unchanged when its shape is right already.
 * @public
 */
export async function padImageToSize(address: string, size: string): Promise<string> {
  const target = parsePixelSize(size);
  if (!target) return address;
  return withImageOf(await resultImageBlob(address), (image) => {
    const { naturalWidth: width, naturalHeight: height } = image;
    if (Math.abs(width / height - target.width / target.height) <= 0.003) return address;
    const surface = whiteSurface(target.width, target.height);
    if (!surface || !width || !height) throw new UserRefusal('结果图片处理失败，请稍后重试');
    const scale = Math.min(target.width / width, target.height / height);
    const [left, top] = [(target.width - width * scale) / 2, (target.height - height * scale) / 2];
    surface.drawImage(image, left, top, width * scale, height * scale);
    return surface.canvas.toDataURL('image/png');
  });
}

/**
 * Pads every picture to the size, when there is one. A picture that can't be padded is kept as it is.
 * @public
 */
export const normalizeProductGptFastAssets = (images: readonly string[], size = ''): Promise<string[]> =>
  Promise.all(images.map((image) => padImageToSize(image, size).catch(() => image)));
