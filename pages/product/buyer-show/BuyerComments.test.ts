import { expect, test } from 'vitest';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import type { TaskLifecycleEvent } from '../../tasks/generation-v2/TaskLifecycleEvent';
import { aTask } from '../../tasks/testing/aTask';
import { BuyerComments } from './BuyerComments';

test('a comment is paid for once, and stays with its account as the user has edited it', async () => {
  openTestPage(memoryStorage());
  const signIn = (actor_user_id: number) => {
    beginAccountScope({ actor_user_id });
    return new BuyerComments();
  };
  let requests = 0;
  let answer = (_: object) => {};
  const generateContentPackage = () => {
    requests += 1;
    return new Promise<object>((resolve) => {
      answer = resolve;
    });
  };
  const task = aTask({ id: 'set', details: { 商品名称: '杯子' } });
  const accepted = { state: 'accepted', task } as TaskLifecycleEvent;

  const comments = signIn(1);
  comments.want('set', true);
  comments.onEvent({ generateContentPackage }, accepted);
  comments.onEvent({ generateContentPackage }, accepted);
  const other = signIn(2);
  answer({ body: '很喜欢' });
  await expect.poll(() => comments.getState().set?.body).toBe('很喜欢');
  expect(other.getState()).toEqual({});
  expect(signIn(2).getState()).toEqual({});

  const later = signIn(1);
  expect(later.getState().set).toMatchObject({ status: 'succeeded', body: '很喜欢' });
  later.edit('set', '很喜欢，推荐');
  expect(signIn(1).getState().set?.body).toBe('很喜欢，推荐');
  expect(requests).toBe(1);
});
