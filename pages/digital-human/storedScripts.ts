import { asPlainObject, recordsIn } from '../../contracts/values/records';
import { type AccountScope, scopedStorageKey } from '../base/accountScope';
import { readStoredJson } from '../base/readStoredJson';
import { writeIfRoom } from '../base/writeIfRoom';
import type { ScriptDraft, StudioForm } from './studioForm';

/** Scripts are paid for, and the service has no list of them. */

const KEY = 'orvx.digitalHuman.scripts.v1';

type Scripts = Pick<StudioForm, 'script' | 'drafts'>;

export function storedScripts(): Scripts {
  const { script, drafts } = asPlainObject(readStoredJson(scopedStorageKey(KEY)));
  return {
    script: typeof script === 'string' ? script : '',
    drafts: recordsIn(drafts).filter(({ text }) => typeof text === 'string') as unknown as ScriptDraft[],
  };
}

export const storeScripts = ({ script, drafts }: Scripts, scope: AccountScope): void =>
  void writeIfRoom(scopedStorageKey(KEY, scope), JSON.stringify({ script, drafts }));
