// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useBatchPrice } from './useBatchPrice';

const quoteGeneration = vi.fn(async () => ({ allowed: true, estimated_points: 0.1 }));
const quoteGenerationV2 = vi.fn(async () => ({ estimated_points: 1.5 }));
const api = { quoteGeneration, quoteGenerationV2 } as unknown as Parameters<typeof useBatchPrice>[0];

function Price({ model = 'image_gpt', count }: { model?: string; count: number }) {
  const { label, refusal } = useBatchPrice(api, { model, client_request_id: 'price' }, count);
  return `${label}${refusal.text}`;
}

test('twenty photos are priced by one request, exactly, and a refusal says why', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const place = document.createElement('div');
  const root = createRoot(place);
  const shown = async (price: React.ReactNode) => {
    await act(async () => root.render(price));
    return place.textContent;
  };

  expect(await shown(<Price count={0} />)).toBe('');
  expect(quoteGeneration).not.toHaveBeenCalled();
  expect(await shown(<Price count={3} />)).toBe('服务端预估 0.3 点');
  expect(await shown(<Price count={20} />)).toBe('服务端预估 2 点');
  expect(quoteGeneration).toHaveBeenCalledTimes(2);
  expect(await shown(<Price count={20} model="image_gpt_2_5" />)).toBe('服务端预估 30 点');
  quoteGeneration.mockResolvedValue({ allowed: false, estimated_points: 0.1, reason: '余额不足' } as never);
  expect(await shown(<Price count={4} />)).toBe('服务端预估 0.4 点余额不足');
  quoteGeneration.mockRejectedValue(new Error('offline'));
  expect(await shown(<Price count={5} />)).toBe('服务端报价暂不可用，实际扣点以回执为准');
  await act(() => root.unmount());
});
