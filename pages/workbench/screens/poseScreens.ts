import { type ScreenRows, screen } from './screen';

export const poseScreens: ScreenRows = {
  pose_studio: screen(async () => (await import('../../pose/change/PoseStudioPage')).PoseStudioPage),
};
