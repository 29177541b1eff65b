// @vitest-environment happy-dom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ApiClient } from '../../../api/ApiClient';
import { saveFormDraft } from '../../../forms/formDrafts';
import { noCapability } from '../../../tasks/generation-v2/RunnerCapability';
import { createRuntime } from '../../../tasks/records/TaskRuntime';
import { noMessage } from '../../../ui/Tone';
import { selectedValue } from './FormField';
import { formQuoteRequest } from './formQuoteRequest';
import { ParameterFields } from './ParameterFields';
import { PromptFieldsPanel } from './PromptFieldsPanel';
import { promptFormFields } from './promptFormFields';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

const form = {
  page: 'product',
  businessMode: 'domestic',
  imageModel: 'image_nanoBanana2',
  videoModel: 'video_google_omni',
  apiClient: {} as ApiClient,
  loggedIn: false,
  runtime: createRuntime(),
  outputDir: '/out',
  onOutputDirChange() {},
  onSubmit() {},
} as const;

function show(element: ReactNode): HTMLElement {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(element));
  onTestFinished(() => act(() => root.unmount()));
  return place;
}

beforeEach(() => sessionStorage.clear());

test.each([
  ['image_nanoBanana2_1', '21:9'],
  ['image_nanoBanana2', '1:1'],
])('with %s, a stored ratio of 21:9 shows as %s', (imageModel, ratio) => {
  const fields = promptFormFields({ ...form, imageModel }, { param_product_ratio_输出比例: '21:9' });
  expect(selectedValue(fields, '输出比例')).toBe(ratio);
});

test('a detail collage of Vessa3.0 is priced at the size of its ratio', () => {
  const settings = { duration: '6', resolution: '4K', ratio: '9:16' };
  expect(formQuoteRequest({ ...form, page: 'detail', imageModel: 'image_gpt' }, settings)).toMatchObject({
    size: '720x1280',
    params: { slice_rows: 3, slice_cols: 3 },
  });
});

test('a ratio that the resolution of Vessa 3.5 lacks stays in sight and blocks the button', () => {
  saveFormDraft('detail', 'domestic', { param_detail_ratio_输出比例: '1:3' });
  const tier = {
    value: '2K' as const,
    label: '2K',
    disabled: false,
    disabledReason: '',
    aspectRatioSizes: { '3:4': '1728x2304' },
    ratioOptions: [{ value: '3:4', label: '3:4' }],
  };
  const gpt25Status = {
    capability: { ...noCapability(''), available: true, resolutionOptions: [tier] },
    resolution: '2K',
    disabled: false,
    onResolutionChange() {},
    submitLabel: '立即生成图片',
    message: noMessage,
  };
  const place = show(<PromptFieldsPanel {...form} page="detail" gpt25Status={gpt25Status} />);
  expect(place.textContent).toMatch(/1:3（当前清晰度不可用）.*当前清晰度不支持此比例/);
  expect(place.querySelector('[type=submit]')?.getAttribute('aria-disabled')).toBe('true');
});

test('the parameter form submits its draft, its defaults and the locked values of a template', () => {
  saveFormDraft('poster', 'crossBorder', { param_5_目标市场: '日本' }, { param_0_商品名称: '随行杯' });
  const onSubmit = vi.fn();
  const place = show(
    <ParameterFields {...form} page="poster" businessMode="crossBorder" onSubmit={onSubmit} />,
  );
  act(() => place.querySelector('form')?.requestSubmit());
  expect(onSubmit.mock.lastCall?.[0].params).toMatchObject({
    param_0_商品名称: '随行杯',
    param_5_目标市场: '日本',
    param_7_文案本地化: '本地化改写',
    param_10_输出比例: '4:5',
    param_11_分辨率: '4K',
  });
});
