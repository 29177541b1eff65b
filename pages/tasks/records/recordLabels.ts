import { type BusinessMode, clientBusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import { isPageKey, type PageKey } from '../../../contracts/values/pages';
import { localDateTimeText } from '../../../contracts/values/stamps';
import { pageLabel, workLabel, workPage } from '../../../contracts/values/workNames';
import type { GenerationTask } from './GenerationTask';

const IMAGE_SET = '商品套图';
const TIME_FIELDS = ['charged_at', 'chargedAt', 'created_at', 'createdAt', 'updated_at', 'updatedAt', 'time'];

/** Older records carry the image set's former names. */
export const unifyImageSetName = (name: string): string =>
  name.replace(/电商套图设计器|主图\/商详设计/g, IMAGE_SET);

/** Writes references with the labels shown under their pictures. */
export const readablePrompt = (prompt: string): string => prompt.replace(/\[参考图:([^\]]+)\]/g, '@$1');

/** A record's names for its work, the most exact first. */
const WORK_FIELDS = [
  ...['feature_key', 'task_kind', 'client_request_id', 'clientRequestId', 'task_type', 'taskType', 'page'],
  ...['workspace', 'workspace_name', 'workspaceName'],
];

const namesOfWork = (record: unknown): string[] => WORK_FIELDS.map((field) => recordText(record, [field]));

/** The page whose work one of the service's records describes; none is known for a foreign record. */
export const recordPage = (record: unknown): PageKey | undefined => workPage(namesOfWork(record));

/** It writes the prompts of an image set, and makes no picture. */
export const isSetAnalysis = (record: unknown): boolean =>
  recordText(record, ['client_request_id', 'clientRequestId']).startsWith('ecommerce-set-analyze');

/** The kind of work behind one of the service's records, as its page is called in the record's own market. */
export const recordKindLabel = (record: unknown, businessMode: BusinessMode = 'domestic'): string =>
  workLabel(
    namesOfWork(record),
    clientBusinessMode(recordText(record, ['business_mode', 'businessMode'], businessMode)),
  ) + (isSetAnalysis(record) ? '分析' : '');

/** The page that a request was ordered on. Both kinds of batch have the same one in their records. */
export const taskPage = ({
  page,
  workspace,
}: Pick<GenerationTask, 'page' | 'workspace'>): PageKey | undefined =>
  page === 'batch' ? workPage([page, workspace]) : page;

export function taskKindLabel(task: GenerationTask): string {
  const page = taskPage(task);
  // Another version of the client may have had other pages.
  return page && isPageKey(page)
    ? pageLabel(page, task.businessMode)
    : workLabel([page ?? '', task.workspace], task.businessMode);
}

/** When a record was charged, else created or updated. */
export const usageLogTime = (record: unknown): string => localDateTimeText(recordText(record, TIME_FIELDS));
