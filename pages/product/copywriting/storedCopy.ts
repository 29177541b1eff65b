import { asPlainObject } from '../../../contracts/values/records';
import { scopedStorageKey } from '../../base/accountScope';
import { readStoredJson } from '../../base/readStoredJson';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { ContentTexts } from './ContentPackage';
import type { CopyKind } from './copyKinds';

/** Texts are paid for, and the service has no list of them. Each page keeps its last one, as the user has edited it. */

const KEY = 'orvx.copywriting.results.v1';

type CopyPage = CopyKind | 'agent';

const readAll = () => asPlainObject(readStoredJson(scopedStorageKey(KEY)));

export function storedCopy<Content extends ContentTexts>(page: CopyPage): Content | null {
  const content = asPlainObject(readAll()[page]);
  const { body, titleOptions, topics, imageTextSuggestions, riskWarnings } = content;
  const lists = [titleOptions, topics, imageTextSuggestions, riskWarnings];
  return typeof body === 'string' && lists.every(Array.isArray) ? (content as unknown as Content) : null;
}

export const storeCopy = (page: CopyPage, content: ContentTexts): void =>
  void writeIfRoom(scopedStorageKey(KEY), JSON.stringify({ ...readAll(), [page]: content }));
