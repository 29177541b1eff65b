import type { MediaFacts } from '../../../service/video/ffmpeg';

// Replaces the practice service's FFmpeg: every video is one shot of four seconds.

export const MEDIA_ONLY: string[] = [];
export const MP4: string[] = [];
export const ffmpeg = async (): Promise<string> => '';
export const probeMedia = async (): Promise<MediaFacts> => ({
  seconds: 4,
  width: 640,
  height: 360,
  fps: 24,
  hasSound: true,
});
