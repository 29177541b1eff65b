import { notIncluded, type ScreenRows } from './screen';

export const videoScreens: ScreenRows = {
  ai_director: notIncluded,
  hidden_watermark_remove: notIncluded,
  motion_transfer: notIncluded,
  video: notIncluded,
  video_replace_person: notIncluded,
  video_subtitle_erase: notIncluded,
  video_tools: notIncluded,
  video_upscale: notIncluded,
  watermark_remove: notIncluded,
};
