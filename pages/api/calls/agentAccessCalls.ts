import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ServiceConnection } from '../transport/ServiceConnection';

const PREFIX = '/client/agent-access/';

/** Each verb with the whole rest of its path. */
const ACCEPTED = [
  /^GET (?:capabilities|grants|requests(?:\?limit=\d{1,3}&offset=\d{1,9}|\/[\w-]{1,80})?)$/,
  /^POST grants$/,
  /^DELETE grants\/[\w-]{1,80}$/,
];

/** Connections and requests of outside agents. Replies keep their envelope. */
export const agentAccessCalls = (service: ServiceConnection) => ({
  async agentAccessJson(path: string, { method = 'GET', body }: { method?: string; body?: unknown } = {}) {
    const call = `${method} ${path.slice(PREFIX.length)}`;
    if (!path.startsWith(PREFIX) || !ACCEPTED.some((rule) => rule.test(call))) {
      throw new UserRefusal('无效的外部 Agent 连接管理请求');
    }
    // What is read may be a request that has failed.
    const { send } = method === 'GET' ? service : service.strict;
    return send(method, path, body, { unwrap: false, timeoutMs: 30_000 });
  },
});
