import { wireBusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject } from '../../../contracts/values/records';
import { objectRecordsFromPayload } from '../../api/taskReply';
import {
  keepTemplatePayload,
  normalizeTemplateRecord,
  normalizeTemplateRecords,
  type SavedTemplate,
} from './SavedTemplate';

const templateContent = (template: SavedTemplate) => ({
  name: template.name,
  payload: template.payload,
  asset_scope: template.assetScope,
  asset_urls: template.assetUrls,
  protected_template: template.protectedTemplate,
});

export const templateCreatePayload = (template: SavedTemplate) => ({
  client_template_id: template.clientTemplateId,
  business_mode: wireBusinessMode(template.businessMode),
  group: template.group,
  workspace: template.workspace,
  ...templateContent(template),
});

export const templateUpdatePayload = (template: SavedTemplate) => ({
  ...templateContent(template),
  revision: template.revision,
});

export const listedTemplates = (reply: unknown): SavedTemplate[] =>
  normalizeTemplateRecords(objectRecordsFromPayload(reply, ['templates', 'items', 'records', 'list']));

/** The service's copy from a create or update reply, completed with what only the sent template knows. */
export function templateFromReply(reply: unknown, sent: SavedTemplate): SavedTemplate | undefined {
  const { template, data } = asPlainObject(reply);
  const fields = template ?? asPlainObject(data).template ?? reply;
  const received = normalizeTemplateRecord(fields);
  if (!received) return undefined;
  const { businessMode, group } = sent;
  const workspace = recordText(fields, ['workspace'], sent.workspace);
  return keepTemplatePayload({ ...received, businessMode, group, workspace }, sent);
}
