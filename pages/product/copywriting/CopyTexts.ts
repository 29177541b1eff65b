import { createStore } from 'zustand/vanilla';
import { contentFieldText } from '../../../contracts/values/fieldText';
import { asPlainObject } from '../../../contracts/values/records';
import { accountWide, scopedStorageKey } from '../../base/accountScope';
import { randomUuid } from '../../base/requestIds';
import { StoredList } from '../../base/StoredList';
import type { ContentPackage } from './ContentPackage';
import type { CopyKind } from './copyKinds';
import { asStoredCopy } from './storedCopy';

export interface CopyText {
  readonly id: string;
  /** The product that it was written for, or its category. */
  readonly name: string;
  readonly content: ContentPackage;
}

interface CopyTextsState {
  /** The newest first. */
  readonly texts: readonly CopyText[];
  readonly openId: string;
  /** Those that arrived while another one was being edited, until they are opened. */
  readonly unreadIds: readonly string[];
}

const KEY = 'orvx.copywriting.texts.v1';
const MOST = 30;

function asCopyText(stored: unknown): CopyText[] {
  const { id, name, content } = asPlainObject(stored);
  const copy = asStoredCopy<ContentPackage>(content);
  return copy && typeof id === 'string' ? [{ id, name: contentFieldText(name), content: copy }] : [];
}

/**
 * The texts of one copywriting page. They are paid for, and the service has no list of them, so the newest are kept as the
 * user has edited them.
 */
class CopyTexts {
  /** The field of the open text. */
  readonly body: { current: HTMLTextAreaElement | null } = { current: null };
  /** What was entered into the form, also in an earlier sign-in. */
  readonly entered: { current: Readonly<Record<string, string>> } = { current: {} };
  /** When the last text has arrived, also one of an earlier sign-in. */
  readonly writtenAt = { current: 0 };
  private readonly list: StoredList;
  private readonly store = createStore<CopyTextsState>(() => ({ texts: [], openId: '', unreadIds: [] }));

  constructor(kind: CopyKind) {
    this.list = new StoredList(`${scopedStorageKey(KEY)}:${kind}`);
    const texts = this.stored();
    this.store.setState({ texts, openId: texts[0]?.id ?? '' });
  }

  getState = this.store.getState;
  subscribe = this.store.subscribe;

  /** Opens the new text, unless the user is typing in the open one, or has opened another since it was `openAtPress`. */
  add(name: string, content: ContentPackage, openAtPress: string): void {
    const { unreadIds, openId } = this.getState();
    const id = randomUuid();
    const field = this.body.current;
    const isEditing = field !== null && field === document.activeElement;
    const stays = isEditing || openId !== openAtPress;
    this.store.setState(stays ? { unreadIds: [...unreadIds, id] } : { openId: id });
    this.change((texts) => [{ id, name, content }, ...texts]);
  }

  open = (openId: string): void =>
    this.store.setState(({ unreadIds }) => ({ openId, unreadIds: unreadIds.filter((id) => id !== openId) }));

  edit(id: string, body: string): void {
    this.change((texts) =>
      texts.map((text) => (text.id === id ? { ...text, content: { ...text.content, body } } : text)),
    );
  }

  private change(update: (texts: readonly CopyText[]) => readonly CopyText[]): void {
    const { texts: shown, openId } = this.getState();
    const texts = update(shown).filter(({ id }, place) => place < MOST || id === openId);
    this.store.setState({ texts });
    this.list.write(texts.map((text) => JSON.stringify(text)));
  }

  private stored(): readonly CopyText[] {
    try {
      return this.list.read().flatMap(asCopyText);
    } catch {
      // Damaged texts can't be shown, and must not keep new ones from being stored.
      return [];
    }
  }
}

export const copyTexts = accountWide(() => ({
  xiaohongshu: new CopyTexts('xiaohongshu'),
  douyin: new CopyTexts('douyin'),
}));
