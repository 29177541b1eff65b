import { asPlainObject } from '../../../contracts/values/records';
import { type AccountScope, scopedStorageKey } from '../../base/accountScope';
import { readStoredJson } from '../../base/readStoredJson';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { ContentTexts } from './ContentPackage';

/**
 * The last text of the content page: it is paid for, and the service has no list of texts. The other pages keep theirs in
 * `CopyTexts`.
 */

const KEY = 'orvx.copywriting.results.v1';

export const storedAgentCopy = <Content extends ContentTexts>(): Content | null =>
  asStoredCopy(readStoredJson(scopedStorageKey(KEY)));

export function asStoredCopy<Content extends ContentTexts>(stored: unknown): Content | null {
  const content = asPlainObject(stored);
  const { body, titleOptions, topics, imageTextSuggestions, riskWarnings } = content;
  const lists = [titleOptions, topics, imageTextSuggestions, riskWarnings];
  return typeof body === 'string' && lists.every(Array.isArray) ? (content as unknown as Content) : null;
}

/** `scope` is the account that paid for it, which may have signed out by now. */
export const storeAgentCopy = (content: ContentTexts, scope: AccountScope): void =>
  void writeIfRoom(scopedStorageKey(KEY, scope), JSON.stringify(content));
