import type { BusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import { displayWorkspaceLabel, getPageTitle, navigablePageKey } from '../../../contracts/values/pages';
import { localDateTimeText } from '../../../contracts/values/stamps';
import type { GenerationTask } from './GenerationTask';

const IMAGE_SET = '商品套图';
const TIME_FIELDS = ['charged_at', 'chargedAt', 'created_at', 'createdAt', 'updated_at', 'updatedAt', 'time'];

/** Older records carry the image set's former names. */
export const unifyImageSetName = (name: string): string =>
  name.replace(/电商套图设计器|主图\/商详设计/g, IMAGE_SET);

/** Writes references with the labels shown under their pictures. */
export const readablePrompt = (prompt: string): string => prompt.replace(/\[参考图:([^\]]+)\]/g, '@$1');

/** The page of a record that names no workspace, such as a text's or a pose change's. */
function pageOfRecord(record: unknown, type: string) {
  if (recordText(record, ['workspace', 'workspace_name', 'workspaceName'])) return undefined;
  return navigablePageKey(recordText(record, ['task_kind']) === 'pose' ? 'pose_studio' : type);
}

/** The kind of work behind one of the service's history records. */
export function historyRecordKindLabel(
  record: unknown,
  workspace: string,
  businessMode: BusinessMode,
): string {
  const type = recordText(record, ['task_type', 'taskType', 'page']);
  if (type === 'ecommerce_set' || type === 'ecommerce_set_designer') return IMAGE_SET;
  const page = pageOfRecord(record, type);
  return page ? getPageTitle(page, businessMode) : displayWorkspaceLabel(workspace, businessMode);
}

export const taskKindLabel = ({ page, workspace, businessMode }: GenerationTask): string =>
  page === 'ecommerce_set_designer' ? IMAGE_SET : displayWorkspaceLabel(workspace, businessMode);

/** When a record was charged, else created or updated. */
export const usageLogTime = (record: unknown): string => localDateTimeText(recordText(record, TIME_FIELDS));
