import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import type { AccountScope } from '../../base/accountScope';
import { randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { writeVerified } from '../../base/writeVerified';
import type { AgentRuntimeClient } from '../runtime/agentRuntimeClient';
import { executeLocalAgentSkill } from './executeLocalAgentSkill';
import { type AgentLocalRunClaim, removeRunJournal, runLocalAgentTask, timeLeft } from './runLocalAgentTask';

const LONGEST_TIMER_MS = 2 ** 31 - 1;

interface LocalStepsContext {
  api: ApiClient;
  client: AgentRuntimeClient;
  session: AccountSession;
  scope: AccountScope;
  isCurrent(): boolean;
  /** Shows why a call failed, until the same call succeeds. */
  showOutage(call: string, error: unknown): void;
  endOutage(call: string): void;
  refresh(conversationId: string): Promise<void>;
}

/** Starts the local runs that conversations wait for, and aborts their tools. */
export class LocalSteps {
  readonly #context: LocalStepsContext;
  readonly #underWay = new Set<string>();
  /** The conversation of every run that has been reported. */
  readonly #reported = new Map<string, string>();
  readonly #tools = new Map<AbortController, string>();

  constructor(context: LocalStepsContext) {
    this.#context = context;
  }

  /** Takes the runs that the service lists as pending in a conversation. */
  sync(conversationId: string, pendingIds: string[]): void {
    for (const [runId, owner] of this.#reported) {
      if (owner !== conversationId || pendingIds.includes(runId)) continue;
      removeRunJournal(this.#context.scope.accountScope, runId);
      this.#reported.delete(runId);
    }
    for (const runId of pendingIds) void this.#runPendingLocalRun(conversationId, runId);
  }

  /** Without a turn id, all of them. */
  abort(turnId?: string): void {
    for (const [controller, turn] of this.#tools) {
      if (turnId === undefined || turn === turnId) controller.abort(new UserRefusal('本地任务已停止'));
    }
  }

  async #runPendingLocalRun(conversationId: string, runId: string): Promise<void> {
    const { client, scope, isCurrent, showOutage, endOutage, refresh } = this.#context;
    if (this.#underWay.has(runId)) return;
    this.#underWay.add(runId);
    try {
      const isNewlyReported = await runLocalAgentTask(runId, {
        scope: scope.accountScope,
        deviceId: this.#deviceId(),
        isCurrent,
        claim: client.claim,
        complete: client.complete,
        execute: (claim) => this.#execute(runId, claim),
      });
      endOutage(runId);
      this.#reported.set(runId, conversationId);
      // Refreshing for a run that is reported but still listed would loop.
      if (isNewlyReported) void refresh(conversationId);
    } catch (error) {
      showOutage(runId, error);
    } finally {
      this.#underWay.delete(runId);
    }
  }

  async #execute(runId: string, claim: AgentLocalRunClaim): Promise<unknown> {
    const { api, session, isCurrent } = this.#context;
    const controller = new AbortController();
    const { signal } = controller;
    this.#tools.set(controller, claim.turn_id);
    const cancelDeadline = surroundings.after(Math.min(timeLeft(claim), LONGEST_TIMER_MS), () =>
      controller.abort(new UserRefusal('本地任务已过期，请重新发起')),
    );
    const check = () => {
      signal.throwIfAborted();
      if (!isCurrent()) throw new UserRefusal('登录状态已改变');
    };
    try {
      return await executeLocalAgentSkill(claim.skill, claim.args ?? {}, {
        api,
        session,
        runId,
        signal,
        check,
      });
    } finally {
      cancelDeadline();
      this.#tools.delete(controller);
    }
  }

  #deviceId(): string {
    const key = `orvx-agent-device-v1:${this.#context.scope.accountScope}`;
    const deviceId = surroundings.storage.getItem(key) || randomUuid();
    writeVerified(key, deviceId, '本地任务记录保存失败，请释放本地空间后重试');
    return deviceId;
  }
}
