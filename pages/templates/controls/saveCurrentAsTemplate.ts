import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { type PageKey, workspaceLabelForTemplate } from '../../../contracts/values/pages';
import { isoNow } from '../../base/isoNow';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { randomUuid } from '../../base/requestIds';
import type { SavedTemplate } from '../store/SavedTemplate';
import { createTemplateInCloud, type TemplateClient } from '../store/templateChanges';
import { templateGroupForPage } from '../store/templatePages';
import { templatePayloadHasPromptContent } from '../store/templatePayload';
import { loadSavedTemplates, writeSavedTemplates } from '../store/templateStore';
import {
  collectCurrentTemplatePayload,
  collectTemplateAssetScope,
  isTemplateProtected,
} from './workspaceFields';

/** Saves the fields of a workspace on this computer, then at the service. Resolves to the confirmation. */
export async function saveCurrentAsTemplate(
  client: TemplateClient,
  page: PageKey,
  businessMode: BusinessMode,
  typedName: string,
  workspace: Element | null,
): Promise<string> {
  const isCurrent = makeScopeGuard();
  if (!isCurrent()) throw new UserRefusal('请先登录当前账号');
  const name = typedName.trim();
  if (!name) throw new UserRefusal('模板名称不能为空');
  const payload = collectCurrentTemplatePayload(workspace);
  if (!templatePayloadHasPromptContent(payload))
    throw new UserRefusal('当前没有可保存的提示词内容，请先填写提示词后再保存模板');

  const [id, now] = [randomUuid(), isoNow()];
  const template: SavedTemplate = {
    id,
    clientTemplateId: id,
    name,
    businessMode,
    group: templateGroupForPage(page),
    workspace: workspaceLabelForTemplate(page, businessMode),
    createdAt: now,
    updatedAt: now,
    payload,
    assetScope: collectTemplateAssetScope(workspace),
    assetUrls: { product: [], scene: [], model: [] },
    protectedTemplate: isTemplateProtected(workspace),
  };
  writeSavedTemplates([template, ...loadSavedTemplates()]);
  if (!(await createTemplateInCloud(client, template))) return `已保存：${name}，云端稍后同步`;
  if (!isCurrent()) throw new UserRefusal('账号已切换');
  return `已保存：${name}`;
}
