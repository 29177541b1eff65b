import type { Flow } from '../Flow';
import { agentImageRuns } from './agentImageRuns';
import { agentMessages } from './agentMessages';
import { batchPage } from './batchPage';
import { buyerShow, buyerShowBatch } from './buyerShow';
import { canvasDerivatives } from './canvasDerivatives';
import { canvasRuns } from './canvasRuns';
import { copywriting } from './copywriting';
import { digitalHuman } from './digitalHuman';
import { digitalHumanScripts } from './digitalHumanScripts';
import { outfitBatches, poseGeneration } from './garmentBatches';
import { generationPage } from './generationPage';
import { historyPage } from './historyPage';
import { imageSets } from './imageSets';
import { largeBatch } from './largeBatch';
import { pictureForms } from './pictureForms';
import { poseChange } from './poseChange';
import { productPackage } from './productPackage';
import { skuImages } from './skuImages';

/** Every paid flow, one a line, sorted. */
// biome-ignore format: one a line, so that additions merge
export const flows: readonly Flow[] = [
  agentImageRuns,
  agentMessages,
  batchPage,
  buyerShow,
  buyerShowBatch,
  canvasDerivatives,
  canvasRuns,
  copywriting,
  digitalHuman,
  digitalHumanScripts,
  generationPage,
  historyPage,
  imageSets,
  largeBatch,
  outfitBatches,
  pictureForms,
  poseChange,
  poseGeneration,
  productPackage,
  skuImages,
];
