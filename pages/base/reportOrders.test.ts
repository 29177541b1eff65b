import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { announcements } from './announce';
import { openOrders, type ReportedOrder, reportOrders } from './reportOrders';

let orders: ReportedOrder[];
let listener = () => {};
let stop = () => {};
const said = () =>
  announcements()
    .getState()
    .map(({ text }) => text);

/** Writes one order at a time, as the stores do. */
function write(steps: Record<string, ReportedOrder['step']>, failures: Record<string, string> = {}): void {
  for (const [id, step] of Object.entries(steps)) {
    const outcome = () => (failures[id] ? { failure: failures[id] } : { made: 1 });
    orders = [...orders.filter((order) => order.id !== id), { id, label: '白底图', step, outcome }];
    listener();
  }
  vi.advanceTimersByTime(600);
}

beforeEach(() => {
  vi.useFakeTimers();
  announcements().setState([], true);
  orders = [{ id: 'old', label: '图片生成', step: 'running', outcome: () => ({ made: 2 }) }];
  const subscribe = (next: () => void) => {
    listener = next;
    return () => {};
  };
  stop = reportOrders({ subscribe, read: () => orders });
});
afterEach(() => {
  stop();
  vi.useRealTimers();
});

test('a press of many orders is heard twice: when it is accepted, and when all of it has ended', () => {
  write({ a: 'preparing', b: 'preparing', c: 'preparing' });
  expect(said()).toEqual([]);
  write({ a: 'running' });
  write({ a: 'ended', b: 'running', c: 'finishing' });
  expect(said()).toEqual(['白底图：已提交']);
  write({ b: 'ended', c: 'ended' }, { b: '生成失败，未扣点' });
  expect(said()).toEqual(['白底图：已提交', '白底图：已保存 2 张，生成失败，未扣点']);
});

test('orders that are refused at once are heard, with their reason when they share it', () => {
  write({ a: 'ended' }, { a: '点数不足' });
  write({ b: 'running', c: 'running' });
  write({ b: 'ended', c: 'ended' }, { b: '点数不足', c: '点数不足' });
  expect(said()).toEqual(['白底图：点数不足', '白底图：已提交', '白底图：2 个未完成：点数不足']);
});

test('orders that end for several reasons are only counted: a picture that is not saved yet has not failed', () => {
  write({ a: 'running', b: 'running' });
  write({ a: 'ended', b: 'ended' }, { a: '点数不足', b: '保存失败，磁盘已满' });
  expect(said()).toEqual(['白底图：已提交', '白底图：2 个未完成']);
});

test('a long press is heard in parts, and so is the end of what an earlier session ordered', () => {
  write({ a: 'running', b: 'running' });
  vi.advanceTimersByTime(60_000);
  write({ a: 'ended' });
  orders = orders.map((order) => ({ ...order, step: order.id === 'old' ? 'ended' : order.step }));
  write({ b: 'running' });
  expect(said()).toEqual(['白底图：已提交', '白底图：已保存 1 张', '图片生成：已保存 2 张']);
});

test('orders count as open once the service may have them, and the first one as soon as it is prepared', () => {
  const open = () => [...openOrders().getState().values()];
  expect(open()).toEqual([1]);
  write({ old: 'ended', a: 'preparing', b: 'preparing', c: 'preparing' });
  expect(open()).toEqual([1]);
  write({ a: 'unanswered', b: 'running' });
  expect(open()).toEqual([2]);
  write({ a: 'ended', b: 'ended', c: 'ended' });
  expect(open()).toEqual([0]);
});
