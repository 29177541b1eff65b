import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { agentRuntimeStream, type StreamOptions } from '../transport/agentStream';
import type { ServiceConnection } from '../transport/ServiceConnection';

const RUNTIME_PATH = /^\/client\/agent\/(?:conversations|turns|runs|skills)(?:$|[/?])/;

/** The service's own agent. Its replies have no envelope. */
export const agentRuntimeCalls = (service: ServiceConnection) => ({
  async agentRuntimeJson(
    path: string,
    { method = 'GET', body }: { method?: string; body?: object } = {},
  ): Promise<unknown> {
    if (!RUNTIME_PATH.test(path)) throw new UserRefusal('无效的 Agent 接口');
    return service.strict.send(method, path, body, { unwrap: false, timeoutMs: 30_000 });
  },

  agentRuntimeStream: (path: string, options?: StreamOptions) => agentRuntimeStream(service, path, options),

  getAgentCapabilities: () => service.get('/client/agent/capabilities', { unwrap: false, timeoutMs: 12_000 }),

  agentTurn: (request: object) =>
    service.post('/client/agent/turn', request, { unwrap: false, timeoutMs: 120_000 }),
});
