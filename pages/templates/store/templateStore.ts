import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { isSameJson } from '../../../contracts/values/records';
import { currentAccountScope, isCurrentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { readStoredJson } from '../../base/readStoredJson';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import { writeVerified } from '../../base/writeVerified';
import { mergeTemplateCaches } from './mergeTemplateCaches';
import { normalizeTemplateRecords, type SavedTemplate } from './SavedTemplate';
import { pageForTemplate } from './templatePages';
import { filterPendingDeletedTemplates, readPendingTemplateDeletes } from './templateTombstones';

/** The account's templates in page storage. The host mirrors every write into a file. */

const templateStorageKey = 'orvx.saved.templates.v2';
export const TEMPLATE_STORE_CHANGE_EVENT = 'orvx-template-store-change';

const clean = (values: readonly unknown[]) => filterPendingDeletedTemplates(normalizeTemplateRecords(values));

/** The list that was last read. Reading hundreds of templates takes long, and a page does it several times. */
let last = { stored: '', deletions: '', templates: [] as SavedTemplate[] };

/** Newest first. A list that needed cleaning is stored back, without an event or a mirror write. */
export function loadSavedTemplates(): SavedTemplate[] {
  const key = scopedStorageKey(templateStorageKey);
  const stored = surroundings.storage.getItem(key) ?? '';
  const deletions = JSON.stringify(readPendingTemplateDeletes());
  if (stored === last.stored && deletions === last.deletions) return last.templates;
  const list = readStoredJson(key);
  if (list === undefined) return [];
  const templates = Array.isArray(list) ? clean(list) : [];
  const text = JSON.stringify(templates);
  const isCleaned = text !== stored && writeIfRoom(key, text);
  last = { stored: isCleaned ? text : stored, deletions, templates };
  return templates;
}

export const templatesForPage = (
  page: PageKey,
  businessMode: BusinessMode,
  templates: readonly SavedTemplate[] = loadSavedTemplates(),
): SavedTemplate[] =>
  templates.filter(
    (template) =>
      template.businessMode === businessMode &&
      pageForTemplate(template) === (page === 'videoBatch' ? 'video' : page),
  );

async function mirror(templates: SavedTemplate[]): Promise<boolean> {
  const { accountScope } = currentAccountScope();
  if (!accountScope) return false;
  try {
    await orvanta.replaceTemplates(templates, accountScope);
    return true;
  } catch {
    return false;
  }
}

/**
 * Stores the list at once, and throws when storage refuses it. `mirrored` reports whether the host's file has it too.
 */
export function writeSavedTemplates(
  list: readonly SavedTemplate[],
  { notify = true } = {},
): { mirrored: Promise<boolean> } {
  const templates = clean(list);
  writeVerified(
    scopedStorageKey(templateStorageKey),
    JSON.stringify(templates),
    '本机存储空间不足，模板未能保存',
  );
  // Before the event: listeners read the mirror, and the host answers them in order.
  const mirrored = mirror(templates);
  if (notify) surroundings.events.dispatchEvent(new Event(TEMPLATE_STORE_CHANGE_EVENT));
  return { mirrored };
}

/** Merges the host's mirror into the stored list, without an event. Empty if the account has changed meanwhile. */
export async function refreshTemplateCacheFromDisk(): Promise<SavedTemplate[]> {
  const scope = currentAccountScope();
  if (!scope.accountScope) return [];
  const mirrored: unknown = await globalThis.orvanta
    ?.listTemplates(scope.accountScope)
    .catch(() => undefined);
  if (!isCurrentAccountScope(scope)) return [];
  const stored = loadSavedTemplates();
  if (!Array.isArray(mirrored) || isSameJson(mirrored, stored)) return stored;
  const merged = mergeTemplateCaches(stored, clean(mirrored));
  writeSavedTemplates(merged, { notify: false });
  return merged;
}
