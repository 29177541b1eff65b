import type { Flow } from '../Flow';
import { canvasRuns } from './canvasRuns';
import { digitalHuman } from './digitalHuman';
import { generationPage } from './generationPage';
import { imageSets } from './imageSets';
import { largeBatch } from './largeBatch';
import { outfitRunner, poseRunner } from './legacyRunner';
import { pictureForms } from './pictureForms';
import { poseChange } from './poseChange';

/** Every paid flow, one a line, sorted. */
// biome-ignore format: one a line, so that additions merge
export const flows: readonly Flow[] = [
  canvasRuns,
  digitalHuman,
  generationPage,
  imageSets,
  largeBatch,
  outfitRunner,
  pictureForms,
  poseRunner,
  poseChange,
];
