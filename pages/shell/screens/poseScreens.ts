import { later, type ScreenRows } from './screen';

export const poseScreens: ScreenRows = {
  pose_studio: later, // pose/PoseStudioPage
};
