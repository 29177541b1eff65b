import type { BusinessMode } from '../../../contracts/values/businessMode';
import { compactNumberText } from '../../../contracts/values/points';
import { currentAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { dismissedTaskIds, dismissTaskCard } from '../../tasks/cards/dismissedTaskCards';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  loadGenerationTasks,
  pageTasks,
  writeGenerationTasks,
} from '../../tasks/records/generationTaskStore';
import { isAt } from '../../tasks/records/requestStage';
import { acquireBatchPollTask, releaseBatchPollTask } from '../../tasks/records/taskClaims';
import { partialResultText } from '../../tasks/saving/partialResultText';

/** Each picture of these models gets a card of its own; those of the others stay together. */
const SPLIT_MODELS: readonly (string | undefined)[] = ['image_nanoBanana2', 'image_nanoBanana2_1'];

/** Only when all is settled: until then saving and the charge belong to the request as a whole. */
function isReadyToSplit(task: GenerationTask): boolean {
  const { selectedClientModel, resultImages = [], resultIndex, details } = task;
  return (
    SPLIT_MODELS.includes(selectedClientModel) &&
    isAt(task, 'saved') &&
    resultImages.length > 1 &&
    resultIndex === undefined &&
    details?.legacyImageSettlement !== 'pending'
  );
}

/** One record a picture. Each has its part of the price and its own file. */
export function splitImageTask(task: GenerationTask): GenerationTask[] {
  const { id, resultImages = [], generationOriginalResultImages: originals, details } = task;
  const count = resultImages.length;
  const share = (points?: string) =>
    Number(points) > 0 ? compactNumberText(Number(points) / count) : points;
  const paths = details?.已保存路径?.split('\n') ?? [];
  const partial = partialResultText(task, count);
  // The same for all, so that they keep their order.
  const updatedAt = isoNow();
  return resultImages.map((image, index) => ({
    ...task,
    id: `${id}-${index + 1}`,
    resultIndex: index,
    outputCount: '1',
    status: partial ? '部分完成' : '已完成',
    message: `${partial || '生成完成'}，已自动保存`,
    estimatedPoints: share(task.estimatedPoints),
    chargedPoints: share(task.chargedPoints),
    resultImages: [image],
    generationOriginalResultImages: originals?.slice(index, index + 1),
    details: { ...details, 结果序号: `${index + 1}/${count}`, 已保存路径: paths[index] ?? '' },
    updatedAt,
  }));
}

/** Puts the records of single pictures in place of the finished requests that they came with. */
export function splitFinishedTasks(businessMode: BusinessMode): void {
  for (const task of pageTasks('multi_image', businessMode).filter(isReadyToSplit)) {
    // The claim holder would write the unsplit record again.
    if (!acquireBatchPollTask(task.id)) continue;
    const others = loadGenerationTasks().filter(({ id }) => !`${id}-`.startsWith(`${task.id}-`));
    const parts = splitImageTask(task);
    const scope = currentAccountScope();
    // Before they are shown.
    if (dismissedTaskIds(scope).has(task.id)) for (const { id } of parts) dismissTaskCard(id, scope);
    writeGenerationTasks([...parts, ...others]);
    releaseBatchPollTask(task.id);
  }
}
