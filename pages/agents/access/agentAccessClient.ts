import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { asPlainObject } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { validateAgentAccessCapabilities } from './accessCapabilities';
import type { AgentAccessGrantRequest } from './validateGrantRequest';

export interface AgentAccessGrant {
  id: string;
  name: string;
  status: string;
  scopes?: string[];
  spent_points: string;
  reserved_points: string;
  remaining_points: string;
  expires_at: string;
}

const GRANTS = '/client/agent-access/grants';

export const agentAccessClient = (api: Pick<ApiClient, 'agentAccessJson'>) => ({
  capabilities: async () =>
    validateAgentAccessCapabilities(await api.agentAccessJson('/client/agent-access/capabilities')),

  async list(): Promise<AgentAccessGrant[]> {
    const { items } = asPlainObject(await api.agentAccessJson(GRANTS));
    if (!Array.isArray(items)) throw new UserRefusal('连接服务返回的信息不完整');
    return items.map((item) => asPlainObject(item) as unknown as AgentAccessGrant);
  },

  create: async (body: AgentAccessGrantRequest) =>
    asPlainObject(await api.agentAccessJson(GRANTS, { method: 'POST', body })),

  async revoke(id: string): Promise<void> {
    if (typeof id !== 'string' || !/^[\w-]{1,80}$/.test(id)) throw new UserRefusal('连接编号无效');
    await api.agentAccessJson(`${GRANTS}/${id}`, { method: 'DELETE' });
  },
});
