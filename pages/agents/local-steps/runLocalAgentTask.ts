import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { PlainRecord } from '../../../contracts/values/records';
import { keepRecentKeys } from '../../base/keepRecentKeys';
import { surroundings } from '../../base/surroundings';
import { withNamedLock } from '../../base/withNamedLock';
import { writeVerified } from '../../base/writeVerified';

export interface AgentLocalRunClaim {
  turn_id: string;
  claim_token: string;
  deadline_at: string;
  skill: string;
  args: PlainRecord;
}

type Outcome =
  { status: 'succeeded'; result: unknown } | { status: 'failed'; error: { code: string; message: string } };

export type AgentLocalRunCompletion = { device_id: string; claim_token: string } & Outcome;

interface AgentLocalRunJournal {
  phase: 'executing' | 'ready' | 'sent';
  claim: AgentLocalRunClaim;
  body?: AgentLocalRunCompletion;
}

export interface LocalTaskOptions {
  scope: string;
  deviceId: string;
  isCurrent(): boolean;
  claim(runId: string, deviceId: string): Promise<AgentLocalRunClaim>;
  complete(runId: string, completion: AgentLocalRunCompletion): Promise<unknown>;
  execute(claim: AgentLocalRunClaim): Promise<unknown>;
  exclusive?: typeof withNamedLock;
}

/** A reported run's journal stays behind when the page closes before the service stops listing the run. */
const MAX_REPORTED_RUNS = 50;

const journalKey = (scope: string, runId: string) => `orvx-agent-local-v1:${scope}:${runId}`;

const readJournal = (key: string): AgentLocalRunJournal | null =>
  JSON.parse(surroundings.storage.getItem(key) ?? 'null');

const failed = (code: string, message: string): Outcome => ({
  status: 'failed',
  error: { code, message: message.slice(0, 500) },
});

/** A deadline without a zone is UTC. NaN when it is no time. */
export function timeLeft({ deadline_at: text }: AgentLocalRunClaim): number {
  return Date.parse(/(?:Z|[+-]\d\d:\d\d)$/i.test(text) ? text : `${text}Z`) - surroundings.now();
}

/** For a run that the service no longer lists: nothing will ask for its journal again. */
export const removeRunJournal = (scope: string, runId: string): void =>
  surroundings.storage.removeItem(journalKey(scope, runId));

/**
 * Claims, performs and reports a local run. A run that may have started is never performed again. Resolves to false
 * when it had been reported already.
 */
export async function runLocalAgentTask(runId: string, options: LocalTaskOptions): Promise<boolean> {
  const { scope, deviceId, exclusive = globalThis.navigator?.locks && withNamedLock } = options;
  if (!exclusive) throw new UserRefusal('当前环境无法安全领取本地任务，请在新版Orvanta客户端中恢复连接');
  const key = journalKey(scope, runId);
  const check = () => {
    if (!options.isCurrent()) throw new UserRefusal('登录状态已改变，本地任务已停止');
  };
  const write = (journal: AgentLocalRunJournal) => {
    check();
    writeVerified(key, JSON.stringify(journal), '本地任务记录保存失败，请释放本地空间后重试');
  };

  async function perform(claim: AgentLocalRunClaim): Promise<Outcome> {
    write({ phase: 'executing', claim });
    try {
      if (!(timeLeft(claim) > 0)) throw new UserRefusal('本地任务已过期，请重新发起');
      return { status: 'succeeded', result: await options.execute(claim) };
    } catch (error) {
      return failed('local_execution_failed', failureMessage(error, '本地执行失败').text);
    }
  }

  return exclusive(key, async () => {
    check();
    const journal = readJournal(key);
    if (journal?.phase === 'sent') return false;
    const claim = journal?.claim ?? (await options.claim(runId, deviceId));
    const body = journal?.body ?? {
      device_id: deviceId,
      claim_token: claim.claim_token,
      ...(journal
        ? failed('local_execution_uncertain', '上次本地执行中断，结果未确认，请重新发起')
        : await perform(claim)),
    };
    write({ phase: 'ready', claim, body });
    await options.complete(runId, body);
    write({ phase: 'sent', claim, body });
    keepRecentKeys(journalKey(scope, ''), runId, MAX_REPORTED_RUNS);
    return true;
  });
}
