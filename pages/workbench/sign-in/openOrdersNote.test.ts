// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { beginAccountScope } from '../../base/accountScope';
import { noteOpenOrders, openOrdersWarning } from './openOrdersNote';

test('the next user sees who has left how many orders, but no phone number', () => {
  const leave = (actor_user_id: number, name: string, count: number) => {
    beginAccountScope({ actor_user_id });
    noteOpenOrders(name, count);
  };
  leave(1, '13800138001', 3);
  leave(2, '小美', 1);
  leave(3, '客服2024', 2);
  leave(3, '客服2024', 0);
  const { text } = openOrdersWarning();
  expect(text).toMatch(/^138\*{4}8001 还有 3 个任务、小美 还有 1 个任务在生成/);
});
