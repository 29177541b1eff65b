/*
 * Runs `runOptionalHostIntegrations` with functions that only record their calls, to show which
 * starts take the bridge and the link scheme, and that one failing integration doesn't stop the
 * next.
 */
import { expect, it, vi } from 'vitest';
import { runOptionalHostIntegrations } from './isolatedQaStartup';

it.each([
  ['an ordinary start', null, false, ['bridge', 'protocol']],
  ['an isolated one', { userData: '/tmp/qa' }, false, []],
  ['the canvas preview', null, true, []],
])('%s takes what only one instance can hold: %o', async (_name, isolated, preview, expected) => {
  // Filled in call order, which follows the keys of `integrations`, so the comparison checks order
  // as well.
  const taken: string[] = [];
  const integrations = {
    startBridge: async () => void taken.push('bridge'),
    registerProtocol: () => void taken.push('protocol'),
  };
  await runOptionalHostIntegrations(isolated, preview, integrations, () => {});
  expect(taken).toEqual(expected);
});

it('goes on without a bridge that cannot start, with one line in the log', async () => {
  const log = vi.fn();
  const registerProtocol = vi.fn();
  const startBridge = async () => {
    throw new Error('EADDRINUSE');
  };
  await runOptionalHostIntegrations(null, false, { startBridge, registerProtocol }, log);
  // The bridge is started first and throws, so this call proves that the loop went on.
  expect(registerProtocol).toHaveBeenCalledOnce();
  expect(log.mock.calls).toEqual([
    [expect.objectContaining({ ok: false, statusText: 'startBridge', response: 'EADDRINUSE' })],
  ]);
});
