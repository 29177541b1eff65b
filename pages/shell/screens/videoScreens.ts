import { later, type ScreenRows } from './screen';

export const videoScreens: ScreenRows = {
  ai_director: later, // video/DirectorWorkPage
  hidden_watermark_remove: later, // video/HiddenWatermarkPage
  motion_transfer: later, // video/VideoStudioPage
  video: later, // video/VideoStudioPage
  video_replace_person: later, // video/VideoStudioPage
  video_subtitle_erase: later, // video/VideoToolsPage
  video_tools: later, // video/VideoToolsPage
  video_upscale: later, // video/VideoStudioPage
  watermark_remove: later, // video/VideoLinkDownloadPage
};
