/*
 * Performs the steps of a turn and reports them as events on it: text in small pieces, work for
 * the client's computer, and paid generation tasks. Both kinds of tool step emit `tool.started`
 * and later `tool.completed` or `tool.failed` under the same ids. They return null or false for an
 * expected failure, so the script can still say a closing sentence. Generated results join the
 * conversation's references, where later turns can use them.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { fields, text } from '../http/read';
import { Refusal } from '../http/refusals';
import { toPoints } from '../state/points';
import { subjectState } from '../state/subjectState';
import { isOpen, resultUrls, type TaskOrder } from '../state/Task';
import type { Conversation, Reference } from './Conversation';
import type { LocalRun, Turn } from './Turn';

type Fields = Record<string, unknown>;
export type ToolOrder = Pick<TaskOrder, 'modelId' | 'pictures' | 'files' | 'wallet' | 'price'>;

const WORD_MS = 25;
const PROGRESS_MS = 250;

/**
 * One counter for the whole service state, not for each conversation. It goes up by one with each
 * accepted task and is sent with `credit.charged`.
 */
const ledger = subjectState(() => ({ version: 0 }));

/** The steps that a scripted turn is made of. Each does nothing once the turn was stopped. */
export class TurnPlayer {
  readonly conversation: Conversation;
  readonly turn: Turn;

  constructor(conversation: Conversation, turn: Turn) {
    this.conversation = conversation;
    this.turn = turn;
  }

  async say(sentence: string): Promise<void> {
    // Cuts the sentence into pieces of up to three characters, so ten characters give 3, 3, 3 and
    // 1. The `s` flag lets the dot match line breaks, which would otherwise be lost, and `u` keeps
    // surrogate pairs whole.
    for (const [word] of sentence.matchAll(/.{1,3}/gsu)) {
      if (this.turn.hasEnded) return;
      this.turn.emit('message.delta', { text: word });
      await wait(WORD_MS, undefined, { ref: false });
    }
  }

  /** Waits for the client's computer. Null when the step failed. */
  async runLocally(skill: string, args: Fields): Promise<Fields | null> {
    const { turn, conversation } = this;
    if (turn.hasEnded) return null;
    const run: LocalRun = { id: `run_${randomUUID()}`, skill, args };
    const ids = { call_id: `call_${randomUUID()}`, run_id: run.id };
    // Comes before the events, so that a client reacting to `tool.local.required` finds the run
    // when it claims it.
    turn.localRuns.push(run);
    turn.emit('tool.started', { ...ids, tool: skill, args });
    turn.emit('tool.local.required', ids);
    // Must follow the emits, because `emit` sets the status to `running`. The next event ends the
    // waiting status in the same way.
    turn.status = 'awaiting_local';
    // Also wakes when the turn is stopped. There is no completion then, so the branch below
    // returns null, and the ended turn ignores its event.
    await turn.until(() => run.completion);
    if (run.completion?.status !== 'succeeded') {
      turn.emit('tool.failed', { ...ids, error: run.completion?.error });
      return null;
    }
    const result = fields(run.completion.result);
    // The script reads these items from the returned value, so the event carries just their
    // number. For other skills `items` must be a valid list of references: otherwise
    // `addReferences` throws and the turn ends as failed.
    if (skill === 'outfit_prepare') {
      const total = Array.isArray(result.items) ? result.items.length : 0;
      turn.emit('tool.completed', { ...ids, result: { total, warnings: result.warnings } });
    } else {
      conversation.addReferences(result.items);
      turn.emit('tool.completed', { ...ids, result });
    }
    return result;
  }

  /** Runs one paid task under the message's request id. False when it brought nothing. */
  async generate(tool: string, order: ToolOrder): Promise<boolean> {
    const { turn } = this;
    const { state, owner } = this.conversation;
    if (turn.hasEnded) return false;
    const ids = { call_id: `call_${randomUUID()}`, run_id: `run_${randomUUID()}` };
    turn.emit('tool.started', { ...ids, tool, args: { prompt: turn.request.text } });
    // Asked before the task is accepted, so an order that the account cannot place fails without
    // creating a task.
    const obstacle = state.accounts.obstacle(owner, order.wallet ?? 'image', order.price);
    if (obstacle) {
      turn.emit('tool.failed', { ...ids, error: text(new Refusal(obstacle).body.detail) });
      return false;
    }
    const task = state.tasks.accept(owner, {
      ...order,
      id: `agent_${randomUUID()}`,
      route: 'legacy',
      clientRequestId: turn.request.clientRequestId,
      request: { prompt: turn.request.text, task_type: order.wallet === 'video' ? 'video' : 'multi_image' },
    });
    // Runs before the first query of the loop below, so the scenarios can act on the task while it
    // is new.
    for (const { scenario, value } of turn.request.scenarios)
      scenario.accepted?.(task, value, order.pictures);
    ledger(state).version += 1;
    const balance = String(toPoints(state.accounts.payer(owner).wallets[task.wallet]));
    turn.emit('credit.charged', { balance, ledger_version: ledger(state).version });
    // An accepted task runs to its end, also when the turn is stopped.
    for (let percent = 10; isOpen(task); percent += Math.round((95 - percent) / 8)) {
      // Each round covers about an eighth of the way to 95: 10, 21, 30, 38 and so on. From 92 the
      // step rounds to 0, so a long task stays there until it closes.
      turn.emit('tool.progress', { ...ids, note: '正在生成，请稍候', percent });
      await wait(PROGRESS_MS, undefined, { ref: false });
      state.tasks.query(task);
    }
    turn.emit('tool.progress', { ...ids, percent: 100 });
    // Happens even if the turn was stopped meanwhile: its events are dropped, but the results
    // still reach the conversation.
    const items = this.keepResults(resultUrls(task), task.wallet);
    if (items.length === 0) {
      turn.emit('tool.failed', { ...ids, error: '生成失败，点数已返还' });
      return false;
    }
    // A partial result counts as success: three results from four outputs give 3 completed, 1
    // failed and true.
    const total = task.outputs.length;
    const result = { items, total, completed: items.length, failed: total - items.length };
    turn.emit('tool.completed', { ...ids, result });
    return true;
  }

  private keepResults(urls: string[], kind: Reference['kind']): Reference[] {
    const { conversation } = this;
    // Continues the numbering across the conversation: after four earlier results the next one is
    // number 5.
    const earlier = [...conversation.references.values()].filter(({ role }) => role === 'result').length;
    return conversation.addReferences(
      urls.map((url, index) => {
        const name = `生成结果 ${earlier + index + 1}`;
        return { asset_id: `asset_${randomUUID()}`, name, url, kind, role: 'result' };
      }),
    );
  }
}
