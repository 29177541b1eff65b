import { recordText } from '../../contracts/values/fieldText';
import { asPlainObject, recordsIn } from '../../contracts/values/records';
import { type AccountScope, scopedStorageKey } from '../base/accountScope';
import { readStoredJson } from '../base/readStoredJson';
import { writeIfRoom } from '../base/writeIfRoom';
import { formNumbers, type ScriptDraft, type StudioForm } from './studioForm';

/**
 * Scripts are paid for, and the service has no list of them. With the same voice settings, those that are voiced already
 * aren't ordered again.
 */

const KEY = 'orvx.digitalHuman.scripts.v1';
export const STORED_FIELDS = ['script', 'drafts', 'voiceId', 'emotionId', 'speed', 'volume'] as const;

type Stored = Pick<StudioForm, (typeof STORED_FIELDS)[number]>;

export function storedScripts(): Stored {
  const { drafts, ...stored } = asPlainObject(readStoredJson(scopedStorageKey(KEY)));
  const text = (name: keyof Stored) => recordText(stored, [name]);
  // The client may have ended while a number was being typed.
  const number = (name: 'speed' | 'volume') => String(formNumbers[name](text(name)));
  return {
    script: text('script'),
    drafts: recordsIn(drafts).filter(({ text }) => typeof text === 'string') as unknown as ScriptDraft[],
    voiceId: text('voiceId'),
    emotionId: text('emotionId'),
    speed: number('speed'),
    volume: number('volume'),
  };
}

export function storeScripts(form: Stored, scope: AccountScope): void {
  const stored = Object.fromEntries(STORED_FIELDS.map((name) => [name, form[name]]));
  writeIfRoom(scopedStorageKey(KEY, scope), JSON.stringify(stored));
}
