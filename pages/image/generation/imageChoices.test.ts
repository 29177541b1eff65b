import { expect, test } from 'vitest';
import type { GenerationV2Capabilities } from '../../../contracts/generation-v2/GenerationV2Capabilities';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { noCapability, runnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import { imageChoices } from './imageChoices';
import { firstForm, type ImageForm, withModel } from './imageForm';

const offered = runnerCapability(capabilities as unknown as GenerationV2Capabilities, 'multi_image');
const closedTier = {
  ...offered,
  resolutionOptions: offered.resolutionOptions.map((tier) =>
    tier.value === '4K' ? { ...tier, disabled: true, disabledReason: '维护中' } : tier,
  ),
};

const form = (model: ImageForm['model'], resolution: string, ratio = '1:1'): ImageForm => ({
  ...firstForm,
  model,
  resolution,
  ratio,
});

test.each<[ImageForm, ImageForm['model'], string, string]>([
  [form('image_gpt', '1K', '3:4'), 'image_nanoBanana2', '1K', '3:4'],
  [form('image_nanoBanana2', '4K', '1:8'), 'image_gpt', '1K', '1:1'],
  [form('image_nanoBanana2', '1K', '2:3'), 'image_vessa2_5', '2K', '2:3'],
  [form('image_vessa2_5', '4K'), 'image_nanoBanana2_1', '1K', '1:1'],
  [form('image_nanoBanana2', '4K', '3:4'), 'image_gpt_2_5', '1K', '3:4'],
  [form('image_gpt_2_5', '4K'), 'image_gpt_2_5', '4K', '1:1'],
])('from %o to %s: %s %s', (before, model, resolution, ratio) => {
  expect(withModel(before, model)).toEqual({ ...before, model, resolution, ratio });
});

const enabled = (options: readonly { label: string; disabled?: boolean }[]) =>
  options.filter(({ disabled }) => !disabled).map(({ label }) => label);

test('unavailable Vessa 3.5 options are listed with their reason', () => {
  const models = ['Vessa2.0', 'Vessa2.1', 'Vessa2.5', 'Vessa3.0'];
  const waiting = imageChoices(form('image_gpt_2_5', '1K'), noCapability('正在获取可用选项'));
  expect(enabled(waiting.modelOptions)).toEqual(models);
  expect(waiting.modelOptions[4]?.label).toBe('Vessa 3.5（支持 4K）（正在获取可用选项）');
  expect([waiting.obstacle, enabled(waiting.ratioOptions)]).toEqual(['正在获取可用选项', []]);

  const choices = imageChoices(form('image_gpt_2_5', '4K'), closedTier);
  expect(enabled(choices.modelOptions)).toEqual([...models, 'Vessa 3.5（支持 4K）']);
  expect(choices.resolutionOptions.map(({ label }) => label)).toEqual(['1K', '2K', '4K（维护中）']);
  expect([choices.obstacle, enabled(choices.ratioOptions)]).toEqual(['维护中', []]);
});

test('a ratio that the resolution does not have is neither changed nor sent', () => {
  const choices = imageChoices(form('image_gpt_2_5', '4K', '1:3'), offered);
  expect(choices.ratioOptions[0]).toMatchObject({ label: '1:3（当前档位不支持）', disabled: true });
  expect(choices.error).toBe('当前分辨率不支持所选图片比例，请重新选择');
  expect(imageChoices(form('image_gpt_2_5', '1K', '1:3'), offered)).toMatchObject({
    error: '',
    obstacle: '',
  });
});
