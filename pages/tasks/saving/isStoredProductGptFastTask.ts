import { recordText } from '../../../contracts/values/fieldText';
import { nestedRecord, standardDataRecord } from '../../api/taskReply';
import type { GenerationTask } from '../records/GenerationTask';

/** The request that a reply repeats, in its own fields or those of its parameters. */
function isGptFastReply(reply: unknown): boolean {
  const data = standardDataRecord(reply);
  const request = nestedRecord(data, 'request');
  const params = nestedRecord(request, 'params');
  const asked = (field: string) => recordText(request, [field]) || recordText(data, [field]);
  const chosen = (field: string) => recordText(params, [field]) || recordText(request, [field]);
  return (
    asked('workspace') === 'product_main_fast' ||
    asked('task_type') === 'product_main_fast' ||
    chosen('selected_client_model') === 'image_gpt_fast' ||
    chosen('product_main_gpt_mode') === 'fast' ||
    chosen('client_result_flow') === 'direct_multi_output'
  );
}

/** Main images that come one by one; those of other requests come as one collage. */
export function isStoredProductGptFastTask(task: GenerationTask, reply?: unknown): boolean {
  const { page, workspace, selectedClientModel, clientResultFlow } = task;
  if (page !== 'product' && !(page === 'batch' && workspace.includes('主图'))) return false;
  return (
    selectedClientModel === 'image_gpt_fast' ||
    clientResultFlow === 'direct_multi_output' ||
    isGptFastReply(reply)
  );
}
