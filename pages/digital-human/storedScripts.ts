import { asPlainObject, recordsIn } from '../../contracts/values/records';
import { type AccountScope, scopedStorageKey } from '../base/accountScope';
import { readStoredJson } from '../base/readStoredJson';
import { writeIfRoom } from '../base/writeIfRoom';
import type { ScriptDraft, StudioForm } from './studioForm';

/**
 * Scripts are paid for, and the service has no list of them. With the same voice settings, those that are voiced already
 * aren't ordered again.
 */

const KEY = 'orvx.digitalHuman.scripts.v1';
const TEXTS = ['script', 'voiceId', 'emotionId', 'speed', 'volume'] as const;
export const STORED_FIELDS = ['drafts', ...TEXTS] as const;

type Stored = Pick<StudioForm, (typeof STORED_FIELDS)[number]>;

export function storedScripts(): Partial<Stored> {
  const { drafts, ...stored } = asPlainObject(readStoredJson(scopedStorageKey(KEY)));
  return {
    ...Object.fromEntries(
      TEXTS.map((name) => [name, stored[name]]).filter(([, value]) => typeof value === 'string'),
    ),
    drafts: recordsIn(drafts).filter(({ text }) => typeof text === 'string') as unknown as ScriptDraft[],
  };
}

export function storeScripts(form: Stored, scope: AccountScope): void {
  const stored = Object.fromEntries(STORED_FIELDS.map((name) => [name, form[name]]));
  writeIfRoom(scopedStorageKey(KEY, scope), JSON.stringify(stored));
}
