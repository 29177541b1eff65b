import { expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { type LocalTaskOptions, runLocalAgentTask } from './runLocalAgentTask';

function setUp(deadline_at = '2999-01-01T00:00:00') {
  openTestPage();
  const options = {
    scope: 'actor-1',
    deviceId: 'device',
    isCurrent: vi.fn(() => true),
    claim: vi.fn(async () => ({ turn_id: 't', claim_token: 'token', deadline_at, skill: 's', args: {} })),
    complete: vi.fn<LocalTaskOptions['complete']>(async () => ({})),
    execute: vi.fn(async () => ({ items: [] })),
    exclusive: (_name, step) => step(),
  } satisfies LocalTaskOptions;
  return { ...options, run: () => runLocalAgentTask('run', options) };
}

test('a failed report is repeated, the tool and the claim are not', async () => {
  const { run, claim, complete, execute } = setUp();
  complete.mockRejectedValueOnce(new Error('lost'));
  await expect(run()).rejects.toThrow('lost');
  expect([await run(), await run()]).toEqual([true, false]);
  expect([claim, execute, complete].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 2]);
  expect(complete.mock.calls[1]).toEqual(complete.mock.calls[0]);
});

test('an interrupted tool is reported as uncertain and not run again', async () => {
  const { run, complete, execute, isCurrent } = setUp();
  execute.mockImplementationOnce(async () => {
    isCurrent.mockReturnValueOnce(false);
    return { items: [] };
  });
  await expect(run()).rejects.toThrow('登录状态已改变');
  await run();
  expect(execute).toHaveBeenCalledOnce();
  expect(complete.mock.calls).toMatchObject([['run', { error: { code: 'local_execution_uncertain' } }]]);
});

test.each(['2000-01-01T00:00:00', 'soon'])('the deadline %s runs no tool', async (deadline) => {
  const { run, complete, execute } = setUp(deadline);
  await run();
  expect(execute).not.toHaveBeenCalled();
  expect(complete.mock.calls).toMatchObject([['run', { error: { message: '本地任务已过期，请重新发起' } }]]);
});
