// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { PlainRecord } from '../../../contracts/values/records';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { ACCOUNT_QUOTA_CHANGED_EVENT } from '../../api/quotaChange';
import { SessionContext } from '../../api/SessionContext';
import { beginAccountScope } from '../../base/accountScope';
import { ShownContext } from '../../base/shown';
import { tellPrice } from '../../tasks/generation-v2/shownPrices';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { PaidButton } from './PaidButton';
import { usePrice } from './usePrice';

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  beginAccountScope({ actor_user_id: 1 });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const quoteGeneration = vi.fn(async ({ size }: PlainRecord) => {
  await new Promise((resolve) => setTimeout(resolve, 1000));
  return { allowed: true, estimated_points: size === '4K' ? 1.6 : 0.1 };
});
const onPress = vi.fn();
const WAITING = '等待服务端报价';
const quoteGenerationV2 = vi.fn(async () => ({ estimated_points: 1.5 }));
const api = { quoteGeneration, quoteGenerationV2 } as unknown as ApiClient;

type Order = [size: string, count: number];

/** Requests from before a restart, which were told another price. */
const leftOf = (...sizes: string[]) =>
  sizes.map((resolution, place) => {
    const payload = { model: 'image_gpt_2_5', resolution, prompt: `商品 ${place}` };
    return { estimatedPoints: '9', regenerateRequest: { payload } } as unknown as GenerationTask;
  });

function Form({ orders, left }: { orders: Order[]; left: GenerationTask[] }) {
  const price = usePrice(
    api,
    orders.map(([size, count]) => ({
      count,
      make(id) {
        if (!size) throw new UserRefusal('请选择清晰度');
        const model = size === 'v2' ? 'image_gpt_2_5' : 'image_gpt';
        return { model, size, client_request_id: id };
      },
    })),
    { left },
  );
  return <PaidButton label="开始生成" price={price} busy={false} onPress={onPress} />;
}

test('the price is that of what is chosen now, asked once and only while it is shown', async () => {
  const place = document.createElement('div');
  const root = createRoot(place);
  let session: AccountSession | null = null;
  const after = async (
    seconds: number,
    orders: Order[],
    { balance = 500, limit = 5, shown = true, left = leftOf(), account = {} } = {},
  ) => {
    const limits = { image_remaining_balance: balance, single_task_point_limit: limit };
    const next = { ...limits, ...account } as AccountSession;
    if (JSON.stringify(next) !== JSON.stringify(session)) session = next;
    await act(async () =>
      root.render(
        <SessionContext value={session}>
          <ShownContext value={shown}>
            <Form orders={orders} left={left} />
          </ShownContext>
        </SessionContext>,
      ),
    );
    await act(() => vi.advanceTimersByTimeAsync(seconds * 1000));
    return place.textContent?.replace('开始生成', '');
  };

  expect(await after(2, [['1K', 0]])).toBe('');
  expect(await after(2, [['', 3]])).toBe('');
  expect(await after(2, [['1K', 3]], { shown: false })).toBe(WAITING);
  expect(quoteGeneration).not.toHaveBeenCalled();
  expect(await after(0.2, [['4K', 3]])).toBe(WAITING);
  expect(await after(2, [['1K', 3]])).toBe('0.3 点');
  expect(await after(0, [['1K', 20]])).toBe('2 点');
  expect(quoteGeneration).toHaveBeenCalledTimes(1);
  // The answer for one size comes when another is chosen.
  expect(await after(1, [['4K', 20]])).toBe(WAITING);
  expect(await after(1, [['2K', 20]])).toBe(WAITING);
  expect(await after(1, [['2K', 20]])).toBe('2 点');
  const mixed: Order[] = [
    ['1K', 3],
    ['v2', 20],
  ];
  expect(await after(2, mixed)).toBe('30.3 点');

  expect(await after(0, mixed, { balance: 30 })).toBe('点数不足：本次需要 30.3 点，可用 30 点30.3 点');
  expect(await after(2, mixed, { balance: 31 })).toBe('30.3 点');
  const employee = { role: 'sub', daily_point_limit: 30, today_used: 10 };
  expect(await after(0, mixed, { account: employee })).toMatch(
    /^今日额度不足：本次需要 30.3 点，今天还可用 20 点/,
  );
  expect(await after(0, mixed, { balance: 31, limit: 1.4 })).toMatch(/^单个任务 1.5 点，超过单次上限 1.4 点/);
  quoteGeneration.mockResolvedValueOnce({
    allowed: false,
    estimated_points: 0,
    reason: '超出今日上限',
  } as never);
  expect(await after(2, [['4K', 2]])).toContain('上限');
  const refused = { allowed: false, estimated_points: 1.6, reason: '子账号额度不足' };
  quoteGeneration.mockResolvedValueOnce(refused);
  // The workbench reads the account again.
  addEventListener(ACCOUNT_QUOTA_CHANGED_EVENT, () => {
    session = null;
  });
  await after(20, [['4K', 2]]);
  expect(await after(2, [['4K', 2]])).toBe('子账号总额度不足，请联系主账号调整额度3.2 点');
  await after(20, [['4K', 2]]);
  expect(await after(2, [['4K', 2]])).toBe('3.2 点');
  // The numbers are read again after a refused press, and are the same: the total limit isn't among them.
  quoteGeneration.mockResolvedValueOnce(refused);
  session = null;
  expect(await after(2, [['4K', 2]])).toContain('子账号总额度不足');
  quoteGeneration.mockRejectedValueOnce(new Error('offline'));
  expect(await after(1, [['1K', 2]])).toContain('报价暂不可用');
  expect(await after(5, [['1K', 2]])).toBe('0.2 点');
  // A new price, in a window that stays open.
  quoteGeneration.mockResolvedValueOnce({ allowed: true, estimated_points: 0.3 });
  await after(600, [['1K', 2]]);
  expect(await after(2, [['1K', 2]])).toBe('0.6 点');
  // A connection that stays silent.
  quoteGenerationV2.mockReturnValueOnce(new Promise(() => {}));
  expect(await after(70, [['v2', 3]])).toBe('4.5 点');

  quoteGenerationV2.mockClear();
  expect(await after(2, [['1K', 5]], { left: leftOf('1K', '1K', '4K') })).toBe('4.5 点');
  expect(quoteGenerationV2).toHaveBeenCalledTimes(2);
  // The press compares its own quote with what stands beside the button.
  expect(tellPrice({ model: 'image_gpt_2_5', resolution: '4K' }, '1.6')).toBe(true);
  await act(async () => root.unmount());
});

test('a press with an older model orders nothing at a price that has risen, and a double click counts once', async () => {
  const place = document.createElement('div');
  const root = createRoot(place);
  const after = (seconds: number) => act(() => vi.advanceTimersByTimeAsync(seconds * 1000));
  const show = (...orders: Order[]) => act(async () => root.render(<Form orders={orders} left={[]} />));
  /** How many orders a double click makes within some seconds. */
  const press = async (seconds: number) => {
    onPress.mockClear();
    const button = place.querySelector('button');
    await act(async () => {
      button?.click();
      await vi.advanceTimersByTimeAsync(0);
      button?.click();
    });
    await after(seconds);
    return onPress.mock.calls.length;
  };
  const price = (points: number) => ({ allowed: true, estimated_points: points });
  const risen = '价格已更新，未提交；请确认后再次点击';
  await show(['1K', 3], ['4K', 1]);
  await after(2);
  expect(place.textContent).toBe('1.9 点开始生成');
  expect(await press(1.1)).toBe(1);

  quoteGeneration.mockImplementation(async ({ size }) => price(size === '4K' ? 3 : 0.1));
  expect(await press(0.9)).toBe(0);
  expect(place.textContent).toBe(`${risen}3.3 点开始生成`);
  // The new price is shown by now, but an impatient user hasn't read it.
  expect(await press(0)).toBe(0);
  await after(0.2);
  expect(await press(0)).toBe(1);
  expect(place.textContent).toBe('3.3 点开始生成');

  // Settings that are changed meanwhile have another price, and no press counts before it is shown.
  quoteGeneration.mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve, 900));
    return price(0.1);
  });
  expect(await press(0)).toBe(0);
  await show(['1K', 3]);
  await after(1.95);
  expect(place.textContent).toBe(`${risen}${WAITING}开始生成`);
  expect(await press(1.4)).toBe(0);
  expect(place.textContent).toBe(`${risen}0.3 点开始生成`);
  // Changed once more, the form still says that nothing was ordered, until the next press.
  await show(['4K', 3]);
  await after(2);
  expect(place.textContent).toMatch(/^上一份尚未提交.*0.3 点开始生成$/);
  expect(await press(1)).toBe(1);
  expect(place.textContent).toBe('0.3 点开始生成');

  // A free offer can end as well.
  quoteGeneration.mockResolvedValue(price(0));
  await show(['2K', 1]);
  await after(2);
  expect(place.textContent).toBe('0 点开始生成');
  quoteGeneration.mockResolvedValue(price(0.1));
  expect(await press(1.1)).toBe(0);
  expect(place.textContent).toBe(`${risen}0.1 点开始生成`);
  // Other settings are ordered also before their price is known, and then nothing is left unsent.
  await show(['4K', 2]);
  await press(2);
  expect(place.textContent).toBe('0.2 点开始生成');
  // Nor is that said of the earlier settings, once the form has them again.
  await show(['2K', 1]);
  await after(2);
  expect(place.textContent).toBe('0.1 点开始生成');

  // Without an answer it orders, as before.
  quoteGeneration.mockRejectedValueOnce(new Error('offline'));
  expect(await press(0)).toBe(1);
  quoteGeneration.mockReturnValue(new Promise(() => {}));
  expect(await press(1.9)).toBe(0);
  await after(0.2);
  expect(onPress).toHaveBeenCalledTimes(1);
  await act(async () => root.unmount());
});

test('a price that rises while the hand is on its way is told first, whatever the model', async () => {
  const place = document.createElement('div');
  const root = createRoot(place);
  const after = (seconds: number) => act(() => vi.advanceTimersByTimeAsync(seconds * 1000));
  const read = (size: string, image_remaining_balance: number) =>
    act(async () =>
      root.render(
        <SessionContext value={{ image_remaining_balance } as AccountSession}>
          <Form orders={[[size, 1]]} left={[]} />
        </SessionContext>,
      ),
    );
  const press = async () => {
    onPress.mockClear();
    await act(async () => place.querySelector('button')?.click());
    await after(0.9);
    return onPress.mock.calls.length;
  };
  for (const [size, quote] of [
    ['1K', quoteGeneration],
    ['v2', quoteGenerationV2],
  ] as const) {
    const cost = (points: number) =>
      quote.mockReset().mockResolvedValue({ allowed: true, estimated_points: points });
    cost(1.6);
    await read(size, 50);
    await after(5);
    cost(6);
    await read(size, 40);
    await after(1);
    expect(place.textContent).toBe('6 点开始生成');
    expect(await press()).toBe(0);
    expect(place.textContent).toBe('价格已更新，未提交；请确认后再次点击6 点开始生成');
    await after(0.2);
    expect(await press()).toBe(1);

    cost(9);
    await read(size, 30);
    await after(3);
    expect(await press()).toBe(1);
  }
  await act(async () => root.unmount());
});
