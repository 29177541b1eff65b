/*
 * Tests the polling of a task until it ends, and the helpers around it: the choice of query route,
 * the check of model names, the reading of settled points, the pauses between polls and the limit
 * on parallel steps. Time is faked throughout, so waits of many minutes pass at once and can be
 * asserted exactly. The polling tests share `follow`, which scripts the service's answers by
 * question number and reports how the polling ended, after how many questions and when.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { createPollBackoff } from '../../base/createPollBackoff';
import { runWithConcurrency, settleWithConcurrency } from '../../base/runWithConcurrency';
import {
  assertTaskModelIdentity,
  imageTaskPollOptions,
  type PollOptions,
  pollTaskStatus,
  resolveTaskQueryRoute,
  settlementPointsFromResponse,
} from './pollTaskStatus';

const MINUTE = 60_000;

beforeEach(() => {
  // The clock restarts at 0 for each test, so `Date.now()` reads directly as the time elapsed.
  vi.useFakeTimers({ now: 0 });
  openTestPage();
  // Polling is tied to the login, and one test below switches to another user, so each test begins
  // its own scope.
  beginAccountScope({ actor_user_id: 1 });
});

const status = (word: string) => ({ data: { status: word } });
const failure = (code: number) => new ApiRequestError(code, {}, 'x');

/** Polls a task whose queries are answered by `answer`; returns how and when it ended. */
async function follow(answer: (question: number) => unknown, options?: PollOptions) {
  let questions = 0;
  const onUpdate = vi.fn();
  const queryTask = async () => {
    questions += 1;
    const reply = answer(questions);
    // A script returns its errors instead of throwing them, which lets one expression choose
    // between a failure and a reply.
    if (reply instanceof Error) throw reply;
    return reply;
  };
  // Both endings are turned into plain values right here, so a rejection is already handled while
  // the loop below is still moving the clock.
  const end = pollTaskStatus({ queryTask }, 'imageq_1', onUpdate, options).then(
    (reply) => ({ reply }),
    (error) => ({ error: `${error.name} ${error.taskId}: ${error.message}` }),
  );
  let isOver = false;
  end.finally(() => {
    isOver = true;
  });
  // The number of waits isn't known beforehand, so the clock moves in steps of 100 ms until the
  // polling is over. `after` is therefore a multiple of 100.
  while (!isOver) await vi.advanceTimersByTimeAsync(100);
  return { ...(await end), questions, updates: onUpdate.mock.calls.length, after: Date.now() };
}

const STOPPED = 'TaskQueryRecoveryError imageq_1: ';
const INTERRUPTED = `${STOPPED}任务查询暂时中断，系统会继续查询原任务，不会重新生成。`;

describe('following a task', () => {
  it('ends with its outcome', async () => {
    expect(await follow(() => status('completed'))).toMatchObject({ questions: 1, updates: 1, after: 800 });
    const slow = await follow((question) => (question < 4 ? status('running') : status('failed')));
    expect(slow).toMatchObject({ reply: status('failed'), questions: 4, updates: 4 });
  });

  it('forgives a connection that is gone for a while', async () => {
    const onTransientError = vi.fn();
    // Questions 1 to 99 fail, 100 is answered, and 101 to 149 fail again. That makes 148 failures
    // against a budget of 100, so polling gets this far only because an answer resets the count.
    // The attempt limit then ends it.
    const back = await follow((question) => (question % 100 ? failure(503) : status('running')), {
      onTransientError,
      maxAttempts: 150,
    });
    expect(back).toMatchObject({ error: INTERRUPTED, questions: 149, updates: 1 });
    expect(onTransientError).toHaveBeenNthCalledWith(99, expect.anything(), 99, 100);
    // With no answer in between, the hundredth failure in a row uses up the budget.
    expect(await follow(() => failure(0))).toMatchObject({ error: INTERRUPTED, questions: 100 });
  });

  it('stops at once where asking again is no use', async () => {
    const error = `${STOPPED}查询授权已失效。重新登录原账号后，系统会继续查询原任务。`;
    expect(await follow(() => failure(401))).toMatchObject({ error, questions: 1, updates: 0 });
    // An error that isn't a failed request isn't retried either, unlike the 503 and 0 above.
    expect(await follow(() => new Error('other task'))).toMatchObject({ error: INTERRUPTED, questions: 1 });
  });

  it('gives images twenty minutes, and never calls the task failed', async () => {
    const late = await follow(() => status('running'), imageTaskPollOptions());
    expect(late).toMatchObject({ error: `${STOPPED}处理超时，结果将自动更新` });
    // The limits leave a minute on either side, since the exact end depends on the pauses between
    // questions.
    expect(late.after).toBeGreaterThan(19 * MINUTE);
    expect(late.after).toBeLessThan(21 * MINUTE);
  });

  it('stops when the service reports this submission as lost', async () => {
    const fields = {
      status: 'submission_unknown',
      terminal: true,
      requires_support: true,
      can_resubmit: false,
    };
    const lost = { task_id: 'imageq_1', client_request_id: 'r', ...fields };
    // The second answer is reached only if the first did not end the polling, so the reply shows
    // which of the two was taken as final.
    const answer = (question: number) => (question === 1 ? lost : status('failed'));
    expect(await follow(answer, { reviewClientRequestId: 'r' })).toMatchObject({ reply: lost, updates: 0 });
    // The same report under another request id says nothing about this submission, and polling
    // goes on to the next answer.
    expect(await follow(answer, { reviewClientRequestId: 'other' })).toMatchObject({
      reply: status('failed'),
    });
  });

  it('ends with the login', async () => {
    const switching = () => {
      // The account changes while the query is in flight. Its reply says completed, yet it must
      // reach neither the caller nor `onUpdate`, because it belongs to the previous login.
      beginAccountScope({ actor_user_id: 2 });
      return status('completed');
    };
    expect(await follow(switching)).toMatchObject({ error: `${STOPPED}登录状态已变化`, updates: 0 });
  });
});

const V2 = '/client/generation-v2/tasks/v2_1';
it.each([
  [{}, undefined],
  [{ generationRoute: 'v2' }, 'v2'],
  [{ query_path: V2 }, 'v2'],
  [{ generationRoute: 'v2', generationQueryPath: V2, query_path: V2 }, 'v2'],
  [{ generationQueryPath: '/client/generation/tasks/v2_1' }, undefined],
  [{ generationRoute: 'v3' }, '不受支持'],
  [{ generationQueryPath: V2, query_path: `${V2}1` }, '不一致'],
  [{ generationRoute: 'v2', generationQueryPath: '/client/generation/tasks/v2_1' }, '不匹配'],
  [{ generationQueryPath: 'https://other.test/' }, '不匹配'],
])('%j is asked for on the route %s', (task, route) => {
  // Any expected value other than undefined and 'v2' is a fragment of the error message. For
  // example, `${V2}1` is the path of task v2_11, so it contradicts the path stored beside it.
  if (route && route !== 'v2') expect(() => resolveTaskQueryRoute('v2_1', task)).toThrow(route);
  else expect(resolveTaskQueryRoute('v2_1', task)).toBe(route);
});

it('refuses a record that names two models', () => {
  const task = {
    selectedClientModel: 'image_gpt',
    regenerateRequest: { payload: { model: 'image_gpt_2_5' } },
  };
  // The two names differ but do not conflict, and the one in the payload is returned. A model of
  // another kind in `model_id` does conflict.
  expect(assertTaskModelIdentity(task)).toBe('image_gpt_2_5');
  expect(() => assertTaskModelIdentity({ ...task, model_id: 'video_minimax_h3' })).toThrow('不一致');
});

const mine = { task_id: 'image_1', client_request_id: 'r' };
// Undefined means the reply isn't shown to be for this request; an empty object means it is, but
// gives no usable amount. So 3 and '3.0' settle as '3', 3 and 4 settle nothing, and a null amount
// is ignored.
it.each([
  [{ ...mine, charged_points: 3, data: { actual_points: '3.0' } }, { points: '3' }],
  [{ data: { ...mine, charged_points: 3, actual_points: '3.0' } }, { points: '3' }],
  [{ ...mine, charged_points: 12.5, actual_points: null }, { points: '12.5' }],
  [{ ...mine, charged_points: 0 }, { points: '0' }],
  [{ ...mine, charged_points: 3, actual_points: 4 }, {}],
  [{ ...mine, charged_points: '' }, {}],
  [{ ...mine, charged_points: -1 }, {}],
  [mine, {}],
  [{ ...mine, client_request_id: 'other', charged_points: 3 }, undefined],
  [{ charged_points: 3 }, undefined],
])('%j settles %j', (reply, settled) => {
  expect(settlementPointsFromResponse(reply, { id: 'r', taskId: 'image_1' })).toEqual(settled);
});

it('asks ever less often for what fails or takes long', () => {
  const backoff = createPollBackoff(undefined, 90);
  const pauses = Array.from({ length: 9 }, () => {
    expect(backoff.begin('a')).toBe(true);
    backoff.finish('a', true);
    let pause = 0;
    // Counts the pause in whole seconds, by moving the clock until the key is free again.
    for (; backoff.paused('a'); pause += 1) vi.advanceTimersByTime(1000);
    return pause;
  });
  // Three failures cost nothing; from the fourth on the pause doubles from 30 seconds, and 300
  // caps it where 480 would follow.
  expect(pauses).toEqual([0, 0, 0, 30, 60, 120, 240, 300, 300]);
  backoff.begin('a');
  backoff.finish('a');
  expect(backoff.begin('a')).toBe(false);
  // The third argument starts a poll even though the plain call just before was refused.
  expect(backoff.begin('a', undefined, true)).toBe(true);
  backoff.finish('a');
  expect(backoff.paused('a')).toBe(false);
});

describe('several steps at a time', () => {
  const steps = () => {
    const seen = { running: 0, most: 0, started: [] as number[] };
    const step = async (item: number) => {
      seen.started.push(item);
      seen.running += 1;
      seen.most = Math.max(seen.most, seen.running);
      // Later items wait less, so 2 ends after 98 ms and 1 after 99. Results collected in order of
      // completion would come out wrong.
      await new Promise((resolve) => setTimeout(resolve, 100 - item));
      seen.running -= 1;
      if (item === 3) throw new Error('third');
      return item * 2;
    };
    return { seen, step };
  };

  it('keep their order, and stop at the first failure', async () => {
    const { seen, step } = steps();
    const all = runWithConcurrency([1, 2, 4, 5], step, { concurrency: 2 });
    await vi.runAllTimersAsync();
    expect(await all).toEqual([2, 4, 8, 10]);
    expect(seen.most).toBe(2);
    const stopped = runWithConcurrency([3, 4, 5, 6], step, { concurrency: 2 });
    // The rejection happens while the timers run, before the assertion below is attached; without
    // this handler it would be reported as unhandled.
    stopped.catch(() => {});
    await vi.runAllTimersAsync();
    await expect(stopped).rejects.toThrow('third');
    // The first four entries come from the run above. Here 3 and 4 start together, 4 ends at 96 ms
    // and lets 5 start, then 3 fails at 97 ms, so 6 is never begun.
    expect(seen.started.slice(4)).toEqual([3, 4, 5]);
    await expect(runWithConcurrency([1], step, { concurrency: 1.5 })).rejects.toThrow('concurrency');
  });

  it('can each have their own end', async () => {
    const all = settleWithConcurrency([1, 3, 5], 5, steps().step);
    await vi.runAllTimersAsync();
    // The failure of 3 takes only its own place in the list, and the results around it are kept.
    expect(await all).toMatchObject([{ value: 2 }, { status: 'rejected' }, { value: 10 }]);
  });
});
