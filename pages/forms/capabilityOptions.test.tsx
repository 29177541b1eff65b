import { renderToStaticMarkup } from 'react-dom/server';
import { describe, expect, test } from 'vitest';
import type { PageKey } from '../../contracts/values/pages';
import { noCapability, type RunnerCapability } from '../tasks/generation-v2/RunnerCapability';
import { capabilityObstacle, capabilityRatioOptions, capabilityResolutionOptions } from './capabilityOptions';
import { ImageModelSelector } from './ImageModelSelector';

const tier = (value: '1K' | '4K', ratios: string[], disabledReason = '') => ({
  value,
  label: value,
  disabled: disabledReason !== '',
  disabledReason,
  aspectRatioSizes: {},
  ratioOptions: ratios.map((ratio) => ({ value: ratio, label: ratio })),
});
const capability: RunnerCapability = {
  ...noCapability(''),
  available: true,
  resolutionOptions: [tier('1K', ['1:1', '1:3']), tier('4K', ['1:1'], '维护中')],
};
const shown = (options: { label: string; disabled?: boolean }[]) =>
  options.map(({ label, disabled }) => (disabled ? `(${label})` : label));

describe('the v2 model', () => {
  test('lists its tiers, and says why one is closed', () => {
    expect(shown(capabilityResolutionOptions(capability, '1K'))).toEqual(['1K', '(4K（维护中）)']);
    expect(shown(capabilityResolutionOptions(capability, '2K'))[0]).toBe('(2K)');
    const loading = noCapability('正在读取服务端能力');
    expect(['1K', '4K'].map((value) => capabilityObstacle(capability, value))).toEqual(['', '维护中']);
    expect(capabilityObstacle(loading, '1K')).toBe('正在读取服务端能力');
  });

  test.each([
    ['1K', '1:3', ['1:1', '1:3']],
    ['1K', '16:9', ['(16:9（当前档位不支持）)', '1:1', '1:3']],
    ['4K', '1:1', ['(1:1)']],
  ])('%s with %s offers %j', (resolution, ratio, expected) => {
    expect(shown(capabilityRatioOptions(capability, { resolution, ratio }))).toEqual(expected);
  });
});

test.each<[PageKey, boolean | undefined, string[]]>([
  ['product', true, ['Vessa2.0', 'Vessa2.1', 'Vessa2.5']],
  ['detail', undefined, ['Vessa2.0', 'Vessa3.0']],
  ['detail', false, ['Vessa2.0', 'Vessa3.0', 'Vessa 3.5（支持 4K）：暂停']],
  ['poster', true, ['Vessa2.0', 'Vessa3.0', 'Vessa2.1', 'Vessa2.5', 'Vessa 3.5（支持 4K）']],
  ['white', true, []],
])('%s, with the v2 model %s, chooses from %j', (page, available, expected) => {
  const gpt25Capability = available === undefined ? undefined : { available, message: '暂停' };
  const html = renderToStaticMarkup(
    <ImageModelSelector
      page={page}
      value="image_gpt"
      onChange={() => {}}
      gpt25Capability={gpt25Capability}
    />,
  );
  const models = [...html.matchAll(/<input([^>]*)><b>(.*?)<\/b><small>(.*?)<\/small>/g)];
  const names = models.map(([, input, label, note]) =>
    input?.includes('disabled') ? `${label}：${note}` : label,
  );
  expect(names).toEqual(expected);
});
