import { tileFileSize } from '../../../../contracts/values/collage';
import { sizeTierOf } from '../../../../contracts/values/pixelSizes';
import {
  capabilityRatioOptions,
  capabilityResolutionOptions,
  capabilityTier,
} from '../../../forms/capabilityOptions';
import { Checkbox } from '../../../ui/Checkbox';
import { classNames } from '../../../ui/classNames';
import { FixedSetting } from '../../../ui/FixedSetting';
import { LabeledInputField } from '../../../ui/LabeledInputField';
import { LabeledSelectField } from '../../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../../ui/LabeledTextareaField';
import { SectionHeader } from '../../../ui/SectionHeader';
import { optionsOf, plainOptions } from '../../../ui/selectOptions';
import fields from '../../layout/fields.module.css';
import { LEGACY_RATIOS, packageSkuQuantities } from '../PackageForm';
import { DETAIL_PROMPT_MODES, MAIN_PROMPT_MODES, packageRequestSize } from '../packageRequests';
import { PACKAGE_DETAIL_COUNT, PACKAGE_STEP_LABELS, type PackageStep } from '../packageSteps';
import type { ProductPackage } from '../useProductPackage';
import { PackageSkuFields } from './PackageSkuFields';
import styles from './PackageStepPanel.module.css';

interface PanelProps {
  page: ProductPackage;
  step: PackageStep;
}

const HEADS: Record<PackageStep, [title: string, subtitle: string, check: string]> = {
  main_images: ['主图参数', '为每个商品生成 4 张主图方案。', '启用主图'],
  white_bg: ['白底图参数', '这一页只配置白底图参数。', '启用白底图'],
  detail_images: ['详情页参数', '这一页只配置详情页参数。', '启用详情页'],
  sku_images: [
    'SKU 图片参数',
    '这一页只配置 SKU 图片。可多选数量，每个数量会并发生成一张 SKU 图。',
    '启用 SKU',
  ],
};

const LEGACY_MODELS: Partial<Record<PackageStep, Record<string, string>>> = {
  main_images: {
    image_gpt: 'Vessa3.0',
    image_vessa2_5: 'Vessa2.5 · 4K 母图',
    image_nanoBanana2_1: 'Vessa2.1 · 4K 母图',
    image_nanoBanana2: 'Vessa2.0',
  },
  white_bg: {
    image_gpt: 'Vessa3.0',
    image_vessa2_5: 'Vessa2.5 · 2K',
    image_nanoBanana2_1: 'Vessa2.1 · 2K',
    image_nanoBanana2: 'Vessa2.0 · 2K',
  },
  sku_images: { image_nanoBanana2: 'Vessa2.0', image_nanoBanana2_1: 'Vessa2.1', image_gpt: 'Vessa3.0' },
};

/** What the pictures are cut from, and how large they will be where the client decides it. */
function cutLine({ form, isV2 }: ProductPackage, step: 'main_images' | 'detail_images'): string {
  const [side, grid] = step === 'main_images' ? [2, ' 2×2 '] : [3, ''];
  const size = packageRequestSize(form, step);
  const tier = isV2 ? form[step].resolution : sizeTierOf(size);
  const tile = tileFileSize(size, side, form[step].ratio);
  return ` ${tile && `单张约 ${tile}，`}由 1 张 ${tier} 母图按${grid}网格裁切，单张尺寸以实际像素为准。`;
}

function resultLine({ page, step }: PanelProps): string {
  if (step === 'main_images')
    return `结果：生成 4 张主图，保存到素材包的“主图/”文件夹。${cutLine(page, step)}`;
  if (step === 'white_bg') return '结果：生成 1 张白底图，保存到素材包的“白底图/”文件夹。';
  if (step === 'detail_images') {
    return `结果：生成 ${PACKAGE_DETAIL_COUNT} 张详情页，保存到素材包的“详情页/”文件夹。${cutLine(page, step)}`;
  }
  const packs = packageSkuQuantities(page.form).map((quantity) => `${quantity}件装`);
  return `将生成：${packs.join('、') || '未选择'}。`;
}

/** The parameters of one step, for the chosen engine. */
export function PackageStepPanel({ page, step }: PanelProps) {
  const [title, subtitle, check] = HEADS[step];
  const white = page.form.white_bg;
  return (
    <>
      <SectionHeader
        title={title}
        subtitle={subtitle}
        right={
          <Checkbox
            checked={page.form[step].enabled}
            onChange={(enabled) => page.changeStep(step, { enabled })}
          >
            {check}
          </Checkbox>
        }
      />
      <div className={classNames(fields.pair, styles.settings)}>
        <ModelField page={page} step={step} />
        <SizeFields page={page} step={step} />
      </div>
      {step === 'main_images' && <MainPrompts page={page} />}
      {step === 'white_bg' && (
        <LabeledInputField
          label="商品类型补充（可选）"
          placeholder="全局补充，不覆盖左侧每个商品名，例如：护肤面霜、杯子、连衣裙"
          value={white.productType}
          onChange={(productType) => page.enterTexts(step, { productType })}
        />
      )}
      {step === 'detail_images' && <DetailPrompts page={page} />}
      {step === 'sku_images' && <PackageSkuFields page={page} />}
      <p>{resultLine({ page, step })}</p>
    </>
  );
}

/** Detail pages have one model, and show their count in its place. */
function ModelField({ page, step }: PanelProps) {
  const models = LEGACY_MODELS[step];
  const { model, resolution } = page.form[step];
  if (!models) return <FixedSetting label="预览数量" value={`${PACKAGE_DETAIL_COUNT} 张详情页方案`} />;
  const v2Label = `Vessa 3.5（支持 4K）${step === 'main_images' ? ` · ${resolution} 母图` : ''}`;
  return (
    <LabeledSelectField
      label="模型选择"
      aria-label={`${PACKAGE_STEP_LABELS[step]}模型`}
      options={optionsOf(page.isV2 ? { image_gpt_2_5: v2Label } : models)}
      value={page.isV2 ? 'image_gpt_2_5' : model}
      disabled={page.isV2}
      onChange={(chosen) => page.changeStep(step, { model: chosen })}
    />
  );
}

function SizeFields({ page, step }: PanelProps) {
  const settings = page.form[step];
  const { model, ratio, resolution } = settings;
  const { capability } = page.runners[step];
  const tier = capabilityTier(capability, resolution);
  const isRatioMissing = tier && !tier.disabled && !tier.aspectRatioSizes[ratio];
  const fixedSizes: Partial<Record<PackageStep, string>> = {
    white_bg: model === 'image_gpt' ? '标准尺寸' : '2K',
    sku_images: '1K',
  };
  const fixedSize = fixedSizes[step];
  const name = `${PACKAGE_STEP_LABELS[step]}分辨率`;
  return (
    <>
      {step === 'white_bg' ? (
        <FixedSetting label="输出比例" value={ratio} />
      ) : (
        <LabeledSelectField
          label="输出比例"
          options={
            page.isV2
              ? capabilityRatioOptions(capability, settings, '当前档位不支持，请重新选择')
              : plainOptions(LEGACY_RATIOS[step])
          }
          value={ratio}
          onChange={(chosen) => page.changeStep(step, { ratio: chosen })}
        />
      )}
      {page.isV2 ? (
        <LabeledSelectField
          label={fixedSize ? '分辨率' : name}
          aria-label={name}
          options={capabilityResolutionOptions(capability, resolution)}
          value={resolution}
          error={isRatioMissing ? `当前档位不支持 ${ratio}，请重新选择比例` : undefined}
          onChange={(chosen) => page.changeStep(step, { resolution: chosen })}
        />
      ) : (
        fixedSize && <FixedSetting label="分辨率" value={fixedSize} />
      )}
    </>
  );
}

interface SchemePromptsProps {
  label: string;
  placeholder: string;
  texts: readonly string[];
  onChange(texts: string[]): void;
}

function SchemePrompts({ label, placeholder, texts, onChange }: SchemePromptsProps) {
  return (
    <div className={fields.pair}>
      {texts.map((text, index) => (
        <LabeledTextareaField
          // biome-ignore lint/suspicious/noArrayIndexKey: one field for each tile of the grid
          key={index}
          label={`${label}方案${index + 1}提示词`}
          placeholder={placeholder}
          rows={2}
          value={text}
          onChange={(changed) => onChange(texts.with(index, changed))}
        />
      ))}
    </div>
  );
}

function MainPrompts({ page }: { page: ProductPackage }) {
  const main = page.form.main_images;
  const field = (name: 'promptMode' | 'productHint' | 'sellingPoints' | 'combinedPrompt') => ({
    value: main[name],
    onChange: (text: string) => page.enterTexts('main_images', { [name]: text }),
  });
  return (
    <>
      <LabeledSelectField
        label="提示词模式"
        options={optionsOf(MAIN_PROMPT_MODES)}
        {...field('promptMode')}
      />
      {main.promptMode === 'auto' && (
        <>
          <LabeledInputField
            label="商品名称 / 类型补充（可选）"
            placeholder="例如：保温杯、连衣裙、护肤面霜；商品名在左侧每个商品单独填写"
            {...field('productHint')}
          />
          <LabeledTextareaField
            label="核心卖点（可选）"
            placeholder="例如：轻薄透气、亲肤不闷、便携大容量、礼品感强；不填则由系统根据商品图提炼。"
            {...field('sellingPoints')}
          />
          <p className={fields.note}>
            系统根据每张商品图、商品名称和核心卖点自动匹配主图卖点、场景、质感和差异化构图。
          </p>
        </>
      )}
      {main.promptMode === 'combined' && (
        <LabeledTextareaField
          label="主图综合提示词"
          placeholder="填写整体主图方向，系统会自动变化构图和拍摄角度，生成 4 张差异化主图。"
          {...field('combinedPrompt')}
        />
      )}
      {main.promptMode === 'separate' && (
        <SchemePrompts
          label="主图"
          placeholder="填写当前方案的重点要求"
          texts={main.schemePrompts}
          onChange={(schemePrompts) => page.enterTexts('main_images', { schemePrompts })}
        />
      )}
    </>
  );
}

function DetailPrompts({ page }: { page: ProductPackage }) {
  const detail = page.form.detail_images;
  const change = (changes: Partial<typeof detail>) => page.enterTexts('detail_images', changes);
  return (
    <>
      <LabeledSelectField
        label="生成方式"
        options={optionsOf(DETAIL_PROMPT_MODES)}
        value={detail.promptMode}
        onChange={(promptMode) => change({ promptMode })}
      />
      {detail.promptMode === 'manual' ? (
        <SchemePrompts
          label="详情页"
          placeholder="填写当前详情页方案的重点要求"
          texts={detail.manualPrompts}
          onChange={(manualPrompts) => change({ manualPrompts })}
        />
      ) : (
        <>
          <LabeledTextareaField
            label="详情页全局补充要求（可选）"
            placeholder="例如：突出卖点、材质细节、使用场景；商品名在左侧每个商品单独填写"
            value={detail.productHint}
            onChange={(productHint) => change({ productHint })}
          />
          <p className={fields.note}>
            系统会根据每张商品图和文件名自动匹配详情页卖点、结构、场景和细节版式；这里可补充商品类型或详情页方向。
          </p>
        </>
      )}
    </>
  );
}
