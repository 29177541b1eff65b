import { recordText } from '../../../contracts/values/fieldText';
import { scopedStorageKey } from '../../base/accountScope';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { writeIfRoom } from '../../base/writeIfRoom';
import { mergeTemplateCaches } from './mergeTemplateCaches';
import { isInCloud, isNewerTemplate, type SavedTemplate, sameTemplateIdentity } from './SavedTemplate';
import {
  createTemplateInCloud,
  noteServiceTime,
  sendTemplateEdit,
  type TemplateClient,
} from './templateChanges';
import { loadSavedTemplates, refreshTemplateCacheFromDisk, writeSavedTemplates } from './templateStore';
import {
  clearPendingTemplateDelete,
  readPendingTemplateDeletes,
  writePendingTemplateDeletes,
} from './templateTombstones';
import { listedTemplates } from './templateWire';

const templateSyncAtStorageKey = 'orvx.saved.templates.last_sync_at.v1';

/**
 * Replays deletions, creates what the service lacks, then merges the service's list. Each write starts from the list
 * as it is stored at that moment, since the user works on. Stops with an empty list when the account changes.
 */
export async function syncTemplatesFromCloud(client: TemplateClient): Promise<SavedTemplate[]> {
  const isCurrent = makeScopeGuard();
  await refreshTemplateCacheFromDisk();
  if (!isCurrent()) return [];

  for (const tombstone of readPendingTemplateDeletes()) {
    if (!tombstone.id || !isInCloud(tombstone)) continue;
    const deleted = await client.deleteTemplate(tombstone.id).then(
      () => true,
      () => false,
    );
    if (!isCurrent()) return [];
    if (deleted) clearPendingTemplateDelete(tombstone);
  }
  // Drops the expired tombstones.
  writePendingTemplateDeletes(readPendingTemplateDeletes());

  for (const template of loadSavedTemplates().filter(({ revision }) => !revision)) {
    await createTemplateInCloud(client, template, { notify: false });
    if (!isCurrent()) return [];
  }

  const reply = await client.listTemplates().catch(() => undefined);
  if (!isCurrent()) return [];
  const serverTime = recordText(reply, ['server_time']);
  if (serverTime) {
    noteServiceTime(serverTime);
    writeIfRoom(scopedStorageKey(templateSyncAtStorageKey), serverTime);
  }
  const listed = listedTemplates(reply);
  writeSavedTemplates(mergeTemplateCaches(loadSavedTemplates(), listed));
  // Edits that were made offline, or refused because another computer had edited the template too.
  for (const template of loadSavedTemplates()) {
    const theirs = listed.find((other) => sameTemplateIdentity(other, template));
    if (theirs && isNewerTemplate(template, theirs)) await sendTemplateEdit(client, template);
    if (!isCurrent()) return [];
  }
  return loadSavedTemplates();
}
