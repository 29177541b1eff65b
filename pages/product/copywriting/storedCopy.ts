import { asPlainObject } from '../../../contracts/values/records';
import { type AccountScope, currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { readStoredJson } from '../../base/readStoredJson';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { ContentTexts } from './ContentPackage';
import type { CopyKind } from './copyKinds';

/**
 * The last text of the content page: it is paid for, and the service has no list of texts. The other pages keep theirs in
 * `CopyTexts`; earlier versions stored one of each here.
 */

const KEY = 'orvx.copywriting.results.v1';

type CopyPage = CopyKind | 'agent';

const readAll = (scope = currentAccountScope()) =>
  asPlainObject(readStoredJson(scopedStorageKey(KEY, scope)));

export const storedCopy = <Content extends ContentTexts>(page: CopyPage): Content | null =>
  asStoredCopy(readAll()[page]);

export function asStoredCopy<Content extends ContentTexts>(stored: unknown): Content | null {
  const content = asPlainObject(stored);
  const { body, titleOptions, topics, imageTextSuggestions, riskWarnings } = content;
  const lists = [titleOptions, topics, imageTextSuggestions, riskWarnings];
  return typeof body === 'string' && lists.every(Array.isArray) ? (content as unknown as Content) : null;
}

/** `scope` is the account that paid for it, which may have signed out by now. */
export const storeAgentCopy = (agent: ContentTexts, scope: AccountScope): void =>
  void writeIfRoom(scopedStorageKey(KEY, scope), JSON.stringify({ ...readAll(scope), agent }));
