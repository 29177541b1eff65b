import { storageKeys } from '../../base/storageKeys';
import { surroundings } from '../../base/surroundings';

export const CANVAS_JOURNAL = 'orvx.canvas.pending.v1:';
export const DIGITAL_HUMAN_JOURNAL = 'orvx.digitalHuman.pending.';
export const AGENT_JOURNALS = ['orvx-agent-pending-v1:', 'orvx-agent-unsaved-v1:'];

/** The keys under a prefix at which the account has an open request. */
export function openJournals(prefix: string, accountScope: string): string[] {
  // One journal names the account "account-1", all others "actor-1".
  const ending = accountScope.replace('actor', '');
  const isOpen = (key: string) => key.endsWith(ending) && surroundings.storage.getItem(key) !== '[]';
  return storageKeys(prefix).filter(isOpen);
}
