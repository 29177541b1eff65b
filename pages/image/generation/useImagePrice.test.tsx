// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { firstForm, type ImageForm } from './imageForm';
import { useImagePrice } from './useImagePrice';

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A service that takes a second to answer: a point for each picture, and none for "贵". */
const quoteGeneration = vi.fn(async ({ output_count: count, prompt }: PlainRecord) => {
  await new Promise((resolve) => setTimeout(resolve, 1000));
  return prompt === '贵'
    ? { allowed: false, reason: '点数不足' }
    : { allowed: true, estimated_points: count };
});

const client = { quoteGeneration } as unknown as ApiClient;
let price: ReturnType<typeof useImagePrice> | undefined;

function Price({ form, occasion }: { form: ImageForm; occasion: string }) {
  price = useImagePrice(client, 'domestic', form, occasion);
  return null;
}

test('the price is that of what is chosen now', async () => {
  const root = createRoot(document.createElement('div'));
  const after = async (seconds: number, form: Partial<ImageForm>, occasion = '') => {
    await act(async () => root.render(<Price form={{ ...firstForm, ...form }} occasion={occasion} />));
    await act(() => vi.advanceTimersByTimeAsync(seconds * 1000));
    return [price?.label.replace(/\D/g, ''), price?.points];
  };
  expect(await after(2, { prompt: '' })).toEqual(['', '']);
  expect(await after(0.2, { prompt: '杯' })).toEqual(['', '']);
  expect(await after(2, { prompt: '杯子' })).toEqual(['1', '1']);
  expect(quoteGeneration).toHaveBeenCalledTimes(1);
  expect(await after(0.2, { prompt: '杯子大' })).toEqual(['1', '']);
  // The answer for two comes when there are three.
  expect(await after(1, { prompt: '杯子', count: 2 })).toEqual(['', '']);
  expect(await after(1, { prompt: '杯子', count: 3 })).toEqual(['', '']);
  expect(await after(1, { prompt: '杯子', count: 3 })).toEqual(['3', '3']);
  expect(await after(1, { prompt: '杯子', count: 3 }, 'new prices')).toEqual(['', '']);
  expect(await after(2, { prompt: '贵', count: 3 })).toEqual(['', '']);
  expect(price?.warning.text).toBe('点数不足');
  quoteGeneration.mockRejectedValueOnce(new Error('offline'));
  expect(await after(1, { prompt: '杯子', count: 2 })).toEqual(['', '']);
  expect(price?.warning.text).toContain('报价暂不可用');
  expect(await after(4, { prompt: '杯子', count: 2 })).toEqual(['2', '2']);
  await act(async () => root.unmount());
});
