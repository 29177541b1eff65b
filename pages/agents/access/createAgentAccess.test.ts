import { expect, test, vi } from 'vitest';
import type { AgentAccessGrant, agentAccessClient } from './agentAccessClient';
import { createAgentAccess } from './createAgentAccess';

test('a connection that is revoked during a slow refresh does not come back as active', async () => {
  const replies: ((grants: Partial<AgentAccessGrant>[]) => void)[] = [];
  const access = createAgentAccess({
    capabilities: async () => ({ features: [], business_modes: [] }),
    list: () => new Promise((resolve) => replies.push(resolve)),
    revoke: vi.fn(),
  } as unknown as ReturnType<typeof agentAccessClient>);
  const refreshing = access.refresh();
  const revoking = access.revokeConnection('a');
  await vi.waitFor(() => expect(replies).toHaveLength(2));
  replies[1]?.([{ id: 'a', status: 'revoked' }]);
  await revoking;
  replies[0]?.([{ id: 'a', status: 'active' }]);
  await refreshing;
  expect(access.getState().grants).toEqual([{ id: 'a', status: 'revoked' }]);
});

test('a business mode that the service no longer offers is not granted', async () => {
  const access = createAgentAccess({
    capabilities: async () => ({ features: [], business_modes: ['cross'] }),
    list: async () => [],
  } as unknown as ReturnType<typeof agentAccessClient>);
  await access.refresh();
  access.toggle('modes', 'cross', true);
  expect(access.getState().modes).toEqual(['cross']);
});

test('what a connection lacked is said until the form changes', async () => {
  const access = createAgentAccess({
    capabilities: async () => ({ available: true, features: [], business_modes: ['domestic'], limits: {} }),
    list: async () => [],
  } as unknown as ReturnType<typeof agentAccessClient>);
  await access.refresh();
  await access.createConnection();
  expect(access.getState().error).toBe('请填写 1–80 字的连接名称');
  access.edit({ name: '助手' });
  expect(access.getState().error).toBe('');
});

test('the granted folders are listed also when the host has not confirmed the login yet', async () => {
  vi.useFakeTimers();
  const directories = vi.fn(async () => [{ id: 'dir_1', name: '素材' }]);
  directories.mockRejectedValueOnce(new Error('请先登录当前设备'));
  vi.stubGlobal('orvanta', { externalAgent: { directories } });
  const access = createAgentAccess({
    capabilities: async () => ({ features: [], business_modes: [] }),
    list: async () => [],
  } as unknown as ReturnType<typeof agentAccessClient>);
  access.enter();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(access.getState().directories).toHaveLength(1);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('connections that could not be read in an outage are there after it', async () => {
  vi.useFakeTimers();
  const list = vi.fn(async () => [{ id: 'a' }]);
  list.mockRejectedValueOnce(new Error('network_error'));
  const access = createAgentAccess({
    capabilities: async () => ({ features: [], business_modes: [] }),
    list,
  } as unknown as ReturnType<typeof agentAccessClient>);
  await access.refresh();
  expect(access.getState().error).not.toBe('');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(access.getState()).toMatchObject({ error: '', grants: [{ id: 'a' }] });
  vi.useRealTimers();
});
