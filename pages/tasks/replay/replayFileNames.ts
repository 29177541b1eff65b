import { safeFilePart } from '../../../contracts/values/safeFilePart';
import type { GenerationTask } from '../records/GenerationTask';
import { ecommerceSetSaveNaming, garmentFileNames } from '../saving/saveResults';

const MAX_NAME = 55;

/** Regenerated files are marked in their names and saved beside the original. */
export function replayFileNames(
  { id, title, workspace, page, details }: GenerationTask,
  source: GenerationTask,
): NonNullable<GenerationTask['resultFiles']> {
  const mark = `_重生成_${id.replace(/[^\w-]/g, '_').slice(-10)}`;
  const [garment] = garmentFileNames(source, 1) ?? [];
  if (garment) {
    const number = /_\d+$/.exec(garment)?.[0] ?? '';
    return {
      baseName: `replay_${id}`,
      imageBaseNames: [`${garment.slice(0, -number.length).slice(0, MAX_NAME)}${number}${mark}`],
    };
  }
  if (page !== 'ecommerce_set_designer') {
    const baseName = `${safeFilePart(title || workspace || '生成图片').slice(0, MAX_NAME)}${mark}`;
    return { baseName, subDirs: source.resultFiles?.subDirs };
  }
  const inSet = { ...source, id, details, generationBatchId: source.generationBatchId || source.id };
  const { subDirs, imageNumbers = [1] } = ecommerceSetSaveNaming(inSet, 1);
  return { baseName: `replay_${id}`, subDirs, imageBaseNames: [`${imageNumbers[0]}${mark}`] };
}
