import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ApiClient } from '../../api/ApiClient';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { pageWide, surroundings } from '../../base/surroundings';
import { editTemplateTexts, rebaseTemplate, templateTexts, withTemplateTexts } from './mergeTemplateCaches';
import { isInCloud, isNewerTemplate, type SavedTemplate, sameTemplateIdentity } from './SavedTemplate';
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
  const isEdited = stored.unsent && stored.updatedAt !== sent.updatedAt;
  const current = isEdited
    ? rebaseTemplate({ ...stored, updatedAt: timeAfter(received.updatedAt) }, received)
    : received;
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
    // An earlier call without a reply may have created it. The service then answers with the copy that it has.
    if (received && isCurrent())
      await adoptServiceCopy(client, template, rebaseTemplate(template, received), notify);
    return true;
  } catch {
    return false;
  }
}

/** Sends an edit that is stored here. False when only this computer has it. */
export async function sendTemplateEdit(client: TemplateClient, edited: SavedTemplate): Promise<boolean> {
  const isCurrent = makeScopeGuard();
  const send = async (template: SavedTemplate) =>
    templateFromReply(await client.updateTemplate(template.id, templateUpdatePayload(template)), template);
  /** Another computer has edited the template, or the reply to an earlier call was lost. */
  const sendOnTop = async (error: unknown) => {
    const listed = apiErrorStatus(error) === 409 ? listedTemplates(await client.listTemplates()) : [];
    const theirs = listed.find(({ id }) => id === edited.id);
    if (!theirs || theirs.revision === edited.revision || !isCurrent()) throw error;
    const rebased = rebaseTemplate(edited, theirs);
    return isNewerTemplate(rebased, theirs) ? send(rebased) : rebased;
  };
  try {
    const received = await send(edited).catch(sendOnTop);
    if (received && isCurrent()) await adoptServiceCopy(client, edited, received);
    return true;
  } catch {
    return false;
  }
}

/**
 * Changes the texts that differ from those of the caller's copy; others may have arrived meanwhile. Returns that copy
 * with the new texts, for the next change. `synced` is false when only this computer has the edit.
 */
export async function updateSavedTemplate(
  client: TemplateClient,
  template: SavedTemplate,
  name: string,
  notes: readonly string[],
  combinedPrompt = '',
): Promise<{ template: SavedTemplate; synced: boolean }> {
  if (!name.trim()) throw new UserRefusal('模板名称不能为空');
  const changed = withTemplateTexts(template, [name.trim(), combinedPrompt, ...notes]);
  const [before, after] = [templateTexts(template), templateTexts(changed)];
  const stored = storedCopyOf(template) ?? template;
  const texts = templateTexts(stored).map((text, index) =>
    after[index] === before[index] ? text : (after[index] ?? ''),
  );
  const edited = { ...editTemplateTexts(stored, texts), updatedAt: timeAfter(stored.updatedAt) };
  writeSavedTemplates([edited, ...othersThan(edited)]);
  const synced = edited.revision !== undefined && (await sendTemplateEdit(client, edited));
  return { template: changed, synced };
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
