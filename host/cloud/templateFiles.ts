/*
 * Keeps each account's templates in one JSON file with a backup copy beside it. Every operation
 * first turns the account into a path, which throws for a malformed one, and then waits its turn
 * in a queue for that path. Changes read the list, transform it, write it and read it again.
 */
import { copyFile, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { StoredTemplate } from '../../contracts/bridge/templateChannels';
import { record } from '../../contracts/values/records';
import { retryWhileHeld } from '../../desktop/system/retryWhileHeld';
import type { HostContext } from '../bridge/HostContext';
import { queuePerKey, replaceFile } from '../files/replaceFile';

/** An account's saved templates. Each operation returns the list as read back from disk. */
export const listTemplates = (host: HostContext, scope: string): Promise<StoredTemplate[]> => {
  const path = templateStorePath(host, scope);
  // Reading waits in the queue as well, because it may write: a damaged store is restored from its
  // backup.
  return queuePerKey(path, () => readTemplates(path));
};

/**
 * The newest comes first. A template whose id is already stored is added beside the old one, and a
 * value that is no record leaves the list as it was.
 */
export const saveTemplate = (host: HostContext, template: StoredTemplate, scope: string) =>
  changeTemplates(host, scope, (stored) => (record(template) ? [template, ...stored] : stored));

export const replaceTemplates = (host: HostContext, templates: StoredTemplate[], scope: string) =>
  changeTemplates(host, scope, () => (Array.isArray(templates) ? templates : []));

export function deleteTemplate(host: HostContext, id: string, scope: string) {
  const name = String(id ?? '');
  // Either id may match, and both are compared as text, so the number 7 matches "7".
  // client_template_id counts only where clientTemplateId is absent.
  const isMeant = (template: StoredTemplate) => {
    const { id: own, clientTemplateId, client_template_id } = record(template) ?? {};
    return [own, clientTemplateId ?? client_template_id].some((value) => String(value ?? '') === name);
  };
  // An empty id must not match the templates that lack one of their two ids.
  return changeTemplates(host, scope, (stored) =>
    name ? stored.filter((template) => !isMeant(template)) : stored,
  );
}

function templateStorePath(host: HostContext, scope: string): string {
  // The scope becomes a folder name, so the pattern also keeps out dots and separators. It allows
  // 1 to 20 digits without a leading zero.
  if (typeof scope !== 'string' || !/^actor-[1-9]\d{0,19}$/.test(scope)) {
    throw new Error('invalid_account_scope：请先登录正确账号');
  }
  return join(host.userData, 'accounts', scope, 'saved_templates_v2.json');
}

const templateBackupPath = (path: string): string => `${path}.bak`;

function changeTemplates(
  host: HostContext,
  scope: string,
  change: (stored: StoredTemplate[]) => StoredTemplate[],
): Promise<StoredTemplate[]> {
  const path = templateStorePath(host, scope);
  // Reading and writing share one turn in the queue; otherwise two saves could start from the same
  // list and one would be lost.
  return queuePerKey(path, async () => {
    await writeTemplates(path, change(await readTemplates(path)));
    return readTemplates(path);
  });
}

async function readTemplates(path: string): Promise<StoredTemplate[]> {
  const stored = await readTemplateFile(path);
  // An empty list is truthy and returned as it is; only null, for an unusable file, leads to the
  // backup.
  if (stored) return stored;
  const backup = await readTemplateFile(templateBackupPath(path));
  if (backup) await writeTemplates(path, backup);
  return backup ?? [];
}

async function writeTemplates(path: string, templates: StoredTemplate[]): Promise<void> {
  await replaceFile(path, JSON.stringify(templates, null, 2));
  // Copied only after the store has been replaced. A failed copy is ignored, since the change
  // itself is already on disk.
  await copyFile(path, templateBackupPath(path)).catch(() => {});
}

async function readTemplateFile(path: string): Promise<StoredTemplate[] | null> {
  try {
    const stored: unknown = JSON.parse(await retryWhileHeld(() => readFile(path, 'utf8')));
    return Array.isArray(stored) ? stored : null;
  } catch {
    // A missing file counts the same as a damaged one, so a new account ends up with an empty
    // list.
    return null;
  }
}
