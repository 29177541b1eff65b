// @vitest-environment happy-dom
import { act, type ComponentProps } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { PromptComposer } from './PromptComposer';

test('a refused file does not hide the answer to the next press', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const box = document.body.appendChild(document.createElement('div'));
  const root = createRoot(box);
  const options = { modelOptions: [], ratioOptions: [], resolutionOptions: [], formatOptions: [] };
  const props = {
    ...options,
    countOptions: [],
    promptValue: '随行杯',
    message: { text: '素材上传失败', tone: 'error' },
    onPromptChange() {},
    onSubmit() {},
  } as unknown as ComponentProps<typeof PromptComposer>;
  await act(async () => root.render(<PromptComposer {...props} />));
  const chooser = box.querySelector<HTMLInputElement>('input[type=file]');
  Object.defineProperty(chooser, 'files', { value: [new File(['x'], 'a.gif', { type: 'image/gif' })] });
  await act(async () => chooser?.dispatchEvent(new Event('change', { bubbles: true })));
  expect(box.textContent).toContain('仅支持 JPG');
  const button = [...box.querySelectorAll('button')].find(({ textContent }) => textContent === '立即生成');
  await act(async () => button?.click());
  expect(box.textContent).toContain('素材上传失败');
  expect(box.textContent).not.toContain('仅支持 JPG');
  await act(async () => root.unmount());
});
