import { UserRefusal } from '../../contracts/errors/customerMessage';

const TIMEOUT_MS = 12_000;

/** The length of a local video in seconds, read from its metadata. */
export function readVideoDuration(file: Blob): Promise<number> {
  const video = document.createElement('video');
  const url = URL.createObjectURL(file);
  let timer: ReturnType<typeof setTimeout>;
  return new Promise<number>((resolve, reject) => {
    const fail = () => reject(new UserRefusal('无法读取视频时长'));
    timer = setTimeout(fail, TIMEOUT_MS);
    video.onerror = fail;
    video.ondurationchange = () => {
      if (Number.isFinite(video.duration) && video.duration > 0) resolve(video.duration);
      // A recording without a length in its header reveals it after a seek to the end.
      else if (video.duration === Infinity) video.currentTime = Number.MAX_SAFE_INTEGER;
    };
    video.preload = 'metadata';
    video.src = url;
  }).finally(() => {
    clearTimeout(timer);
    video.removeAttribute('src');
    video.load();
    URL.revokeObjectURL(url);
  });
}
