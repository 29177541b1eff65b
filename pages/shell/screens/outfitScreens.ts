import { later, type ScreenRows } from './screen';

export const outfitScreens: ScreenRows = {
  outfit_batch: later, // pose/OutfitBatchPage
  pose_generation: later, // pose/PoseGenerationPage
};
