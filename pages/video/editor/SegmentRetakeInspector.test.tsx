// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { SECOND_US } from '../ExportPlan';
import { SegmentRetakeInspector } from './SegmentRetakeInspector';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

it('generates only a described range of 2 to 30 seconds, and replaces it only on success', async () => {
  const onGenerate = vi.fn().mockRejectedValueOnce(new Error('点数不足')).mockResolvedValue({});
  const onReplace = vi.fn();
  const page = document.createElement('div');
  const root = createRoot(page);
  onTestFinished(() => act(() => root.unmount()));
  act(() =>
    root.render(
      <SegmentRetakeInspector durationUs={40 * SECOND_US} onGenerate={onGenerate} onReplace={onReplace} />,
    ),
  );
  const press = (label: string) =>
    act(async () =>
      [...page.querySelectorAll('button')].find((button) => button.textContent?.includes(label))?.click(),
    );

  await press('后 5s');
  await press('重新生成这段');
  act(() => {
    const prompt = page.querySelector('textarea');
    Reflect.set(HTMLTextAreaElement.prototype, 'value', ' 推近 ', prompt);
    prompt?.dispatchEvent(new Event('input', { bubbles: true }));
  });
  await press('整段');
  await press('重新生成这段');
  expect(page.textContent).toContain('片段太长，最多 30 秒');
  expect(onGenerate).not.toHaveBeenCalled();

  await press('后 5s');
  await press('重新生成这段');
  expect(page.textContent).toContain('点数不足');
  expect(onReplace).not.toHaveBeenCalled();

  await press('重新生成这段');
  const range = { startUs: 35 * SECOND_US, endUs: 40 * SECOND_US };
  expect(onGenerate).toHaveBeenLastCalledWith(range, '推近');
  expect(onReplace.mock.calls).toEqual([[range]]);
});
