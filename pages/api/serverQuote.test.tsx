// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  isServerQuoteEnabled,
  parseServerQuote,
  type ServerQuote,
  serverQuoteLabel,
  useFeaturePermissions,
  useServerQuoteEstimate,
} from './serverQuote';

test('quote parsing', () => {
  const data = { allowed: true, estimated_points: '1.5', billing_account_balance: null };
  expect(parseServerQuote({ data })).toEqual({
    allowed: true,
    estimated_points: 1.5,
    billing_account_balance: null,
  });
  // The fields sit at the top level here, without `data`. `Number(' ')` is 0, so a blank needs its
  // own check, and a missing estimate is refused although the other amounts may be absent.
  for (const wrong of [
    { estimated_points: -1 },
    { estimated_points: ' ' },
    { estimated_points: undefined },
  ]) {
    expect(() => parseServerQuote({ ...data, ...wrong })).toThrow('服务端报价点数字段无效');
  }
  expect(() => parseServerQuote({ estimated_points: 1 })).toThrow('服务端报价缺少 allowed');
  expect(serverQuoteLabel({ allowed: false, estimated_points: 1 })).toBe('当前条件不可提交');
});

const flags = { feature_flags: { server_quote_v1: { image: { enabled: true, models: ['image_gpt'] } } } };

// The flag must be the boolean `true`, not the word, and a model must match whole: `image_gpt` in
// the list doesn't cover `image_gpt_2_5`.
test.each<[unknown, string, string, boolean]>([
  [{ data: flags }, 'image', 'image_gpt', true],
  [flags, 'image', 'image_gpt', true],
  [flags, 'video', 'image_gpt', false],
  [flags, 'image', 'image_gpt_2_5', false],
  [
    { feature_flags: { server_quote_v1: { image: { enabled: 'true', models: ['image_gpt'] } } } },
    'image',
    'image_gpt',
    false,
  ],
  [null, 'image', 'image_gpt', false],
])('%j prices %s by %s: %s', (permissions, kind, model, isEnabled) => {
  expect(isServerQuoteEnabled(permissions, kind, model)).toBe(isEnabled);
});

/**
 * Each quote takes the next price off the list; once they run out, the call fails as if offline.
 */
const aClient = (...prices: (number | Partial<ServerQuote>)[]) => ({
  fetchFeaturePermissions: vi.fn(async () => flags as unknown),
  quoteGeneration: vi.fn(async () => {
    const price = prices.shift();
    if (price === undefined) throw new Error('offline');
    return {
      allowed: true,
      estimated_points: 0,
      ...(typeof price === 'number' ? { estimated_points: price } : price),
    };
  }),
});

function Price({ client, prompts }: { client: ReturnType<typeof aClient>; prompts: string[] }) {
  const permissions = useFeaturePermissions(client);
  // This array is new on each render. The hook compares requests by their JSON text, so rendering
  // the same prompts again doesn't restart the pause.
  const requests = prompts.map((prompt) => ({ prompt }));
  return useServerQuoteEstimate(client, permissions, 'image', 'image_gpt', requests).label;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the price beside the button follows the form and the login', async () => {
  const place = document.createElement('div');
  const root = createRoot(place);
  const show = async (client: ReturnType<typeof aClient>, prompts: string[], ms: number) => {
    await act(async () => root.render(<Price client={client} prompts={prompts} />));
    // Advancing the clock inside `act` lets the state updates that timers and replies cause reach
    // the page before its text is read.
    await act(async () => vi.advanceTimersByTimeAsync(ms));
    return place.textContent;
  };
  const first = aClient(0.1, 0.2, { allowed: false, reason: '余额不足' });
  expect(await show(first, [], 600)).toBe('填写文案后显示预估');
  // One millisecond short of the 600 ms pause, so nothing has been asked yet.
  expect(await show(first, ['a'], 599)).toBe('等待服务端报价');
  expect(first.quoteGeneration).not.toHaveBeenCalled();
  // The new prompts abort the run for `a` alone, so the price 0.1 is still unspent. The decimal
  // sum gives 0.3, where plain numbers would give 0.30000000000000004.
  expect(await show(first, ['a', 'b'], 600)).toBe('服务端预估 0.3 点');
  expect(await show(first, ['c', 'd'], 600)).toBe('余额不足');
  // The three calls are for `a`, `b` and `c`; the refusal of `c` ends the estimate before `d` is
  // asked.
  expect(first.quoteGeneration).toHaveBeenCalledTimes(3);

  const second = aClient();
  // The prompts are unchanged, but the kept label belongs to the other client and must not show
  // for this one.
  expect(await show(second, ['c', 'd'], 0)).toBe('等待服务端报价');
  expect(await show(second, ['c', 'd'], 600)).toBe('服务端报价暂不可用，实际扣点以提交回执为准');
  expect(first.fetchFeaturePermissions).toHaveBeenCalledTimes(1);

  // Each of the two calls fails once.
  const third = aClient({ allowed: true, estimated_points: 2 });
  third.fetchFeaturePermissions.mockRejectedValueOnce(new Error('offline'));
  // The rejection replaces the mock's own function for one call, so the price of 2 isn't taken off
  // the list and is left for the retry.
  third.quoteGeneration.mockRejectedValueOnce(new Error('offline'));
  await show(third, ['c'], 3_000);
  expect(await show(third, ['c'], 4_000)).toBe('服务端预估 2 点');
  await act(async () => root.unmount());
});
