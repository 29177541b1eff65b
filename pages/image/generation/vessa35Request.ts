import { vessa35QuoteRequest } from '../../../contracts/legacy/imageRequests';
import type { ApiClient } from '../../api/ApiClient';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { type ImageOrder, orderInput } from './imageOrder';

/** An order of Vessa 3.5 as the journal takes it: one request for all its pictures. */
export async function vessa35Request(
  api: ApiClient,
  order: ImageOrder,
  task: GenerationTask,
): Promise<PendingImageRequest> {
  const input = await orderInput(api, order, task);
  const body = vessa35QuoteRequest({ ...input, workspace: 'multi_image' });
  return {
    ...task,
    ...vessa35Marks(task),
    outputDir: order.outputDir,
    regenerateRequest: { submitMethod: 'generation-v2', payload: { ...body } },
  };
}

/** The fields that mark a record as v2 from its creation. */
export const vessa35Marks = ({ id, businessMode }: GenerationTask) =>
  ({
    generationRoute: 'v2',
    generationBatchId: id,
    generationSubmissionState: 'unconfirmed',
    resultIndex: 0,
    resultFiles: { baseName: `${businessMode}_multi_image` },
  }) satisfies Partial<GenerationTask>;
