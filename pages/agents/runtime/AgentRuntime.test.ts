import { afterEach, expect, test } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { memoryStorage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { enterSurroundings, surroundings } from '../../base/surroundings';
import { AgentRuntime } from './AgentRuntime';
import { pendingMessages } from './pendingMessages';

afterEach(() => enterSurroundings());

test('a pending message is not sent again when it is found while the draft is being saved', async () => {
  const { now, after, randomUuid } = surroundings;
  const storages = { storage: memoryStorage(), windowStorage: memoryStorage() };
  enterSurroundings({ now, after, randomUuid, events: new EventTarget(), ...storages });
  const session = { access_token: 'token', actor_user_id: 7 };
  beginAccountScope(session);
  const sent: object[] = [];
  let isListed = false;
  const conversation = () => ({ id: 'chat', turns: isListed ? sent : [] });
  const api = {
    async agentRuntimeJson(path: string, { method }: { method?: string }) {
      if (method === 'PATCH') {
        isListed = true;
        agent.setActiveId('chat');
        await expect.poll(() => pendingMessages.read()).toEqual([]);
      }
      return path.endsWith('/chat') ? conversation() : { models: [], items: [conversation()] };
    },
    async agentRuntimeStream(_: string, { body }: { body: object }) {
      sent.push(body);
      throw new Error('The reply was lost');
    },
  };
  const agent = new AgentRuntime(api as unknown as ApiClient, session, 'domestic');
  agent.start();
  await expect.poll(() => agent.getState().activeId).toBe('chat');

  await agent.send('画一张海报');
  agent.patch({ selectedAssetIds: [] });
  await agent.send('画一张海报');
  agent.close();

  expect(sent).toHaveLength(1);
});
