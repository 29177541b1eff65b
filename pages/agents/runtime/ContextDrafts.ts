import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { asPlainObject } from '../../../contracts/values/records';
import { surroundings } from '../../base/surroundings';
import { writeVerified } from '../../base/writeVerified';
import type { AgentContext } from './agentRuntimeClient';

/** Edits of conversation contexts, kept in page storage until the service has them. */
export class ContextDrafts {
  readonly #key: string;
  #drafts: Record<string, AgentContext> = {};

  constructor(accountScope: string) {
    this.#key = `orvx-agent-context-draft-v1:${accountScope}`;
  }

  load(): void {
    try {
      const stored = JSON.parse(surroundings.storage.getItem(this.#key) ?? '{}');
      this.#drafts = asPlainObject(stored) as Record<string, AgentContext>;
    } catch (cause) {
      throw new UserRefusal('对话设置草稿无法读取', { cause });
    }
  }

  get conversationIds(): string[] {
    return Object.keys(this.#drafts);
  }

  get(conversationId: string): AgentContext | undefined {
    return this.#drafts[conversationId];
  }

  edit(conversationId: string, changes: AgentContext): void {
    const given = Object.entries(changes).filter(([, value]) => value !== undefined);
    const draft = { ...this.get(conversationId), ...Object.fromEntries(given) };
    this.#write({ ...this.#drafts, [conversationId]: draft });
  }

  /** Drops a draft that the service has taken, unless it was edited meanwhile. */
  drop(conversationId: string, saved: AgentContext): void {
    const { [conversationId]: latest, ...others } = this.#drafts;
    if (latest === saved) this.#write(others);
  }

  #write(drafts: Record<string, AgentContext>): void {
    writeVerified(this.#key, JSON.stringify(drafts), '对话设置保存失败，请释放本地空间后重试');
    this.#drafts = drafts;
  }
}
