import { expect, test } from 'vitest';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import type { TaskLifecycleEvent } from '../../tasks/generation-v2/TaskLifecycleEvent';
import { aTask } from '../../tasks/testing/aTask';
import { buyerComments } from './BuyerComments';

test('a comment is paid for once, and stays with its account as the user has edited it', async () => {
  const storage = memoryStorage();
  openTestPage(storage);
  const signIn = (actor_user_id: number) => {
    beginAccountScope({ actor_user_id });
    return buyerComments();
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
  const again = signIn(1);
  answer({ body: '很喜欢' });
  await expect.poll(() => again.getState().set?.body).toBe('很喜欢');
  again.edit('set', '很喜欢，推荐');
  expect(other.getState()).toEqual({});

  openTestPage(storage);
  expect(signIn(2).getState()).toEqual({});
  expect(signIn(1).getState().set).toMatchObject({ status: 'succeeded', body: '很喜欢，推荐' });
  expect(requests).toBe(1);
});
