import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ApiClient } from '../../api/ApiClient';
import { isoNow } from '../../base/isoNow';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { type SavedTemplate, sameTemplateIdentity } from './SavedTemplate';
import { mergeEditableTemplateNotes } from './templatePayload';
import { loadSavedTemplates, writeSavedTemplates } from './templateStore';
import { addPendingTemplateDelete, clearPendingTemplateDelete } from './templateTombstones';
import { templateCreatePayload, templateFromReply, templateUpdatePayload } from './templateWire';

/** Every change is stored on this computer first, so a failure of the service never loses it. */

export type TemplateClient = Pick<
  ApiClient,
  'listTemplates' | 'createTemplate' | 'updateTemplate' | 'deleteTemplate'
>;

const storedCopyOf = (template: SavedTemplate) =>
  loadSavedTemplates().find((stored) => sameTemplateIdentity(stored, template));

const othersThan = (template: SavedTemplate) =>
  loadSavedTemplates().filter((stored) => !sameTemplateIdentity(stored, template));

/** Stores the service's copy, unless the user has edited or deleted the template since it was sent. */
async function adoptServiceCopy(
  client: TemplateClient,
  sent: SavedTemplate,
  received: SavedTemplate,
  notify: boolean,
): Promise<void> {
  const stored = storedCopyOf(sent);
  if (!stored) return deleteSavedTemplate(client, received);
  const { id, revision } = received;
  const current = stored.updatedAt === sent.updatedAt ? received : { ...stored, id, revision };
  writeSavedTemplates([current, ...othersThan(sent)], { notify });
}

/** Sends a stored template that the service lacks. False when that fails: the next synchronisation retries. */
export async function createTemplateInCloud(
  client: TemplateClient,
  template: SavedTemplate,
  { notify = true } = {},
): Promise<boolean> {
  const isCurrent = makeScopeGuard();
  try {
    const received = templateFromReply(
      await client.createTemplate(templateCreatePayload(template)),
      template,
    );
    if (received && isCurrent()) await adoptServiceCopy(client, template, received, notify);
    return true;
  } catch {
    return false;
  }
}

/** `synced` is false when only this computer has the edit. */
export async function updateSavedTemplate(
  client: TemplateClient,
  template: SavedTemplate,
  name: string,
  notes: readonly string[],
  combinedPrompt = '',
): Promise<{ template: SavedTemplate; synced: boolean }> {
  if (!name.trim()) throw new UserRefusal('模板名称不能为空');
  const isCurrent = makeScopeGuard();
  // The caller's copy may predate the service's id or latest revision.
  const stored = storedCopyOf(template) ?? template;
  const payload = mergeEditableTemplateNotes(stored.payload, notes, combinedPrompt);
  const edited = { ...stored, name: name.trim(), payload, updatedAt: isoNow() };
  writeSavedTemplates([edited, ...othersThan(edited)]);
  if (edited.revision === undefined) return { template: edited, synced: false };

  let reply: unknown;
  try {
    reply = await client.updateTemplate(edited.id, templateUpdatePayload(edited));
  } catch {
    return { template: edited, synced: false };
  }
  const received = isCurrent() ? templateFromReply(reply, edited) : undefined;
  if (received) await adoptServiceCopy(client, edited, received, true);
  return { template: received ?? edited, synced: true };
}

/** The template disappears at once. Its tombstone keeps it hidden until every other copy is gone. */
export async function deleteSavedTemplate(client: TemplateClient, template: SavedTemplate): Promise<void> {
  const isCurrent = makeScopeGuard();
  const deleted = storedCopyOf(template) ?? template;
  addPendingTemplateDelete(deleted);
  const { mirrored } = writeSavedTemplates(othersThan(deleted));
  if (deleted.id !== deleted.clientTemplateId || deleted.revision !== undefined)
    await client.deleteTemplate(deleted.id).catch(() => {});
  // By id alone: a late create reply may have replaced the tombstone with one that carries the service's id.
  else if ((await mirrored) && isCurrent()) clearPendingTemplateDelete({ id: deleted.id });
}
