import { recordText } from '../../../contracts/values/fieldText';
import { recordsIn } from '../../../contracts/values/records';
import { scopedStorageKey } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { readStoredJson } from '../../base/readStoredJson';
import { surroundings } from '../../base/surroundings';
import { readRevision, sameTemplateIdentity, type TemplateIds } from './SavedTemplate';

/** Hides a deleted template while the host's mirror or the service may still list it. */
interface PendingTemplateDelete extends TemplateIds {
  revision?: number;
  deletedAt: string;
}

const templatePendingDeleteStorageKey = 'orvx.saved.templates.pending_deletes.v1';
const LIFETIME_MS = 30 * 24 * 60 * 60 * 1000;

export const readPendingTemplateDeletes = (): PendingTemplateDelete[] =>
  recordsIn(readStoredJson(scopedStorageKey(templatePendingDeleteStorageKey)))
    .map((entry) => ({
      id: recordText(entry, ['id']) || undefined,
      clientTemplateId: recordText(entry, ['clientTemplateId', 'client_template_id']) || undefined,
      revision: readRevision(entry.revision),
      deletedAt: recordText(entry, ['deletedAt', 'deleted_at']) || isoNow(),
    }))
    .filter(({ id, clientTemplateId, deletedAt }) => {
      const expired = surroundings.now() - Date.parse(deletedAt) > LIFETIME_MS;
      return (id || clientTemplateId) && !expired;
    });

export function writePendingTemplateDeletes(tombstones: readonly PendingTemplateDelete[]): void {
  const key = scopedStorageKey(templatePendingDeleteStorageKey);
  const distinct = new Map(tombstones.map((entry) => [entry.clientTemplateId ?? entry.id, entry]));
  if (distinct.size > 0) surroundings.storage.setItem(key, JSON.stringify([...distinct.values()]));
  else surroundings.storage.removeItem(key);
}

/** Replaces an earlier tombstone, which may lack the service's id. */
export function addPendingTemplateDelete({
  id,
  clientTemplateId,
  revision,
}: TemplateIds & { revision?: number }): void {
  const tombstone = { id, clientTemplateId, revision, deletedAt: isoNow() };
  writePendingTemplateDeletes([...readPendingTemplateDeletes(), tombstone]);
}

export function clearPendingTemplateDelete(template: TemplateIds): void {
  const others = readPendingTemplateDeletes().filter((entry) => !sameTemplateIdentity(template, entry));
  writePendingTemplateDeletes(others);
}

export function filterPendingDeletedTemplates<Template extends TemplateIds>(
  templates: readonly Template[],
): Template[] {
  const tombstones = readPendingTemplateDeletes();
  return templates.filter((template) => !tombstones.some((entry) => sameTemplateIdentity(template, entry)));
}
