import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import type { BatchRoutes } from '../../forms/batch/PictureBatch';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import type { BatchForm } from './BatchForm';
import type { KeyedLine } from './batchLineRequest';
import { buildDetailGpt25Lines } from './buildDetailGpt25Lines';
import { sendBatchLines } from './sendBatchLines';

/** How the lines of a filled-in form are sent. `templates` are all ticked ones. */
export const batchRoutes = (
  api: ApiClient,
  session: AccountSession,
  form: BatchForm,
  templates: readonly SavedTemplate[],
): BatchRoutes<KeyedLine> => ({
  legacy: (lines) => sendBatchLines(api, session, form, templates, lines),
  v2: (lines) => buildDetailGpt25Lines(api, session, form, lines),
});
