import { shallow } from 'zustand/vanilla/shallow';
import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ApiClient } from '../../api/ApiClient';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { pageWide, surroundings } from '../../base/surroundings';
import { isInCloud, type SavedTemplate, sameTemplateIdentity } from './SavedTemplate';
import { mergeEditableTemplateNotes } from './templatePayload';
import { loadSavedTemplates, writeSavedTemplates } from './templateStore';
import { addPendingTemplateDelete, clearPendingTemplateDelete } from './templateTombstones';
import {
  listedTemplates,
  templateCreatePayload,
  templateFromReply,
  templateUpdatePayload,
} from './templateWire';

/** Every change is stored on this computer first, so a failure of the service never loses it. */

export type TemplateClient = Pick<
  ApiClient,
  'listTemplates' | 'createTemplate' | 'updateTemplate' | 'deleteTemplate'
>;

const storedCopyOf = (template: SavedTemplate) =>
  loadSavedTemplates().find((stored) => sameTemplateIdentity(stored, template));

const othersThan = (template: SavedTemplate) =>
  loadSavedTemplates().filter((stored) => !sameTemplateIdentity(stored, template));

/** Of two copies the later wins, so edits are dated by the service's clock. */
const serviceClock = pageWide(() => ({ msAhead: 0 }));

export function noteServiceTime(time: string): void {
  serviceClock().msAhead = Date.parse(time) - surroundings.now() || 0;
}

/** The present time, or the moment after the given one if that is later. */
const timeAfter = (time: string): string =>
  new Date(Math.max(surroundings.now() + serviceClock().msAhead, Date.parse(time) + 1 || 0)).toISOString();

/** Stores the service's copy, unless the user has edited or deleted the template since it was sent. */
async function adoptServiceCopy(
  client: TemplateClient,
  sent: SavedTemplate,
  received: SavedTemplate,
  notify = true,
): Promise<void> {
  const stored = storedCopyOf(sent);
  if (!stored) return deleteSavedTemplate(client, received);
  const { id, revision, updatedAt } = received;
  const isEdited = stored.updatedAt !== sent.updatedAt;
  const current = isEdited ? { ...stored, id, revision, updatedAt: timeAfter(updatedAt) } : received;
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
    if (!received || !isCurrent()) return true;
    // An earlier call without a reply may have created it. The service then answers with what that call sent, and the
    // copy here has to count as the newer one.
    const { id, revision, updatedAt } = received;
    const isSame = received.name === template.name && shallow(received.payload, template.payload);
    const edited = { ...template, id, revision, updatedAt: timeAfter(updatedAt) };
    await adoptServiceCopy(client, template, isSame ? received : edited, notify);
    return true;
  } catch {
    return false;
  }
}

/** The revision that the service holds now; another computer may have edited the template. */
async function latestRevision(client: TemplateClient, { id }: SavedTemplate): Promise<number | undefined> {
  const listed = listedTemplates(await client.listTemplates());
  return listed.find((template) => template.id === id)?.revision;
}

/** Sends an edit that is stored here. Undefined when only this computer has it. */
export async function sendTemplateEdit(
  client: TemplateClient,
  edited: SavedTemplate,
): Promise<SavedTemplate | undefined> {
  const isCurrent = makeScopeGuard();
  const send = (template: SavedTemplate) =>
    client.updateTemplate(template.id, templateUpdatePayload(template));
  try {
    const reply = await send(edited).catch(async (error) => {
      const revision = apiErrorStatus(error) === 409 ? await latestRevision(client, edited) : undefined;
      if (revision === undefined || revision === edited.revision || !isCurrent()) throw error;
      return send({ ...edited, revision });
    });
    const received = isCurrent() ? templateFromReply(reply, edited) : undefined;
    if (received) await adoptServiceCopy(client, edited, received);
    return received ?? edited;
  } catch {
    return undefined;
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
  // The caller's copy may predate the service's id or latest revision.
  const stored = storedCopyOf(template) ?? template;
  const payload = mergeEditableTemplateNotes(stored.payload, notes, combinedPrompt);
  const edited = { ...stored, name: name.trim(), payload, updatedAt: timeAfter(stored.updatedAt) };
  writeSavedTemplates([edited, ...othersThan(edited)]);
  if (edited.revision === undefined) return { template: edited, synced: false };

  const sent = await sendTemplateEdit(client, edited);
  return { template: sent ?? edited, synced: sent !== undefined };
}

/** The template disappears at once. Its tombstone keeps it hidden until every other copy is gone. */
export async function deleteSavedTemplate(client: TemplateClient, template: SavedTemplate): Promise<void> {
  const isCurrent = makeScopeGuard();
  const deleted = storedCopyOf(template) ?? template;
  const others = othersThan(deleted);
  try {
    addPendingTemplateDelete(deleted);
  } catch {
    // In a full storage, only the shorter list makes room for the tombstone.
    writeSavedTemplates(others, { notify: false });
    addPendingTemplateDelete(deleted);
  }
  const { mirrored } = writeSavedTemplates(others);
  if (isInCloud(deleted)) await client.deleteTemplate(deleted.id).catch(() => {});
  // By id alone: a late create reply may have replaced the tombstone with one that carries the service's id.
  else if ((await mirrored) && isCurrent()) clearPendingTemplateDelete({ id: deleted.id });
}
