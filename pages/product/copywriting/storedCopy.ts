import { asPlainObject } from '../../../contracts/values/records';
import { type AccountScope, currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { readStoredJson } from '../../base/readStoredJson';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { ContentTexts } from './ContentPackage';
import type { CopyKind } from './copyKinds';

/** Texts are paid for, and the service has no list of them. Each page keeps its last one, as the user has edited it. */

const KEY = 'orvx.copywriting.results.v1';

type CopyPage = CopyKind | 'agent';

const readAll = (scope = currentAccountScope()) =>
  asPlainObject(readStoredJson(scopedStorageKey(KEY, scope)));

export function storedCopy<Content extends ContentTexts>(page: CopyPage): Content | null {
  const content = asPlainObject(readAll()[page]);
  const { body, titleOptions, topics, imageTextSuggestions, riskWarnings } = content;
  const lists = [titleOptions, topics, imageTextSuggestions, riskWarnings];
  return typeof body === 'string' && lists.every(Array.isArray) ? (content as unknown as Content) : null;
}

/** `scope` is the account that paid for it, which may have signed out by now. */
export const storeCopy = (page: CopyPage, content: ContentTexts, scope: AccountScope): void =>
  void writeIfRoom(scopedStorageKey(KEY, scope), JSON.stringify({ ...readAll(scope), [page]: content }));
