import type { GenerationTask } from '../records/GenerationTask';

/** Empty when all the pictures that the task asked for have arrived. */
export const partialResultText = ({ outputCount }: GenerationTask, delivered: number): string =>
  delivered < Number(outputCount) ? `部分成功：成功 ${delivered}/${outputCount} 张` : '';
