import type { Flow } from '../Flow';
import { batchPage } from './batchPage';
import { buyerShow, buyerShowBatch } from './buyerShow';
import { canvasRuns } from './canvasRuns';
import { copywriting } from './copywriting';
import { digitalHuman } from './digitalHuman';
import { outfitBatches, poseGeneration } from './garmentBatches';
import { generationPage } from './generationPage';
import { imageSets } from './imageSets';
import { largeBatch } from './largeBatch';
import { pictureForms } from './pictureForms';
import { poseChange } from './poseChange';
import { productPackage } from './productPackage';
import { skuImages } from './skuImages';

/** Every paid flow, one a line, sorted. */
// biome-ignore format: one a line, so that additions merge
export const flows: readonly Flow[] = [
  batchPage,
  buyerShow,
  buyerShowBatch,
  canvasRuns,
  copywriting,
  digitalHuman,
  generationPage,
  imageSets,
  largeBatch,
  outfitBatches,
  pictureForms,
  poseChange,
  poseGeneration,
  productPackage,
  skuImages,
];
