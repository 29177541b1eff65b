import { type ScreenRows, screen } from './screen';

export const outfitScreens: ScreenRows = {
  outfit_batch: screen(async () => (await import('../../pose/outfit/OutfitBatchPage')).OutfitBatchPage),
  pose_generation: screen(
    async () => (await import('../../pose/generation/PoseGenerationPage')).PoseGenerationPage,
  ),
};
