import { Plus, Upload } from 'lucide-react';
import { useRef } from 'react';
import {
  type ImageModelId,
  imageModelDisplayName,
  ordinaryImageModelOptions,
} from '../../../contracts/values/imageModels';
import { capabilityResolutionOptions } from '../../forms/capabilityOptions';
import { IMAGE_FILE_TYPES } from '../../ui/acceptedImageFiles';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { FileChooser } from '../../ui/FileChooser';
import { FixedSetting } from '../../ui/FixedSetting';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { SegmentedControl } from '../../ui/SegmentedControl';
import { plainOptions } from '../../ui/selectOptions';
import fields from '../layout/fields.module.css';
import { PhotoSlot } from '../layout/PhotoSlot';
import { SkuQuantityChecks, SkuStyleSelects } from './SkuChoiceFields';
import styles from './SkuFields.module.css';
import { skuRatios } from './SkuForm';
import { SKU_MAX_REFERENCES } from './skuPresets';
import type { SkuImages } from './useSkuImages';

const Heading = ({ title, note, hint }: { title: string; note: string; hint?: string }) => (
  <p className={fields.heading} title={hint}>
    <b>{title}</b>
    <span className={fields.note}>{note}</span>
  </p>
);

export function SkuPhotos({ page }: { page: SkuImages }) {
  const { productFile, referenceFiles } = page.form;
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <div className={fields.stack} data-field="product">
        <Heading title="商品图" note="必填" />
        <div className={fields.row}>
          <PhotoSlot
            label="选择商品图"
            inputLabel="商品图"
            file={productFile}
            onFiles={page.chooseProduct}
            takesPastes
          />
          <Button icon={Upload} onClick={() => chooser.current?.click()}>
            {productFile ? '替换商品图' : '上传商品图'}
          </Button>
          {productFile ? (
            <Button look="quiet" onClick={() => page.change({ productFile: undefined })}>
              清空商品图
            </Button>
          ) : (
            <p className={fields.note}>必填，用于生成不同数量的 SKU 组合图。</p>
          )}
          <FileChooser ref={chooser} accept={IMAGE_FILE_TYPES} onFiles={page.chooseProduct} />
        </div>
      </div>
      <div className={fields.stack}>
        <Heading title="风格参考图" note="可选，最多 3 张" hint="只参考背景、光影、构图或整体风格" />
        <div className={fields.row}>
          {referenceFiles.map((file, place) => (
            <PhotoSlot
              // biome-ignore lint/suspicious/noArrayIndexKey: the same file may be chosen twice
              key={place}
              label={`替换参考图 ${place + 1}`}
              file={file}
              onFiles={(files) => page.chooseReferences(files, place)}
              remove={{
                label: '删除参考图',
                onClick: () => page.change({ referenceFiles: referenceFiles.toSpliced(place, 1) }),
              }}
            />
          ))}
          {referenceFiles.length < SKU_MAX_REFERENCES && (
            <PhotoSlot
              label="添加参考"
              inputLabel="风格参考图"
              className={styles.add}
              multiple
              onFiles={page.chooseReferences}
            >
              <Plus aria-hidden />
              添加参考
            </PhotoSlot>
          )}
        </div>
      </div>
    </>
  );
}

export function SkuQuantityPanel({ page: { form, change } }: { page: SkuImages }) {
  return (
    <div className={fields.stack}>
      <Heading title="件装数量" note="多选；自定义 1–12" />
      <SkuQuantityChecks form={form} onChange={change} />
      <SkuStyleSelects form={form} onChange={change} styleLabel="画面风格" />
    </div>
  );
}

const MODELS = [
  'image_nanoBanana2',
  'image_nanoBanana2_1',
  'image_vessa2_5',
  'image_gpt',
  'image_gpt_2_5',
].flatMap((model) => ordinaryImageModelOptions.filter(({ id }) => id === model));

export function SkuModelPanel({
  page: { form, change, chooseModel, capability, isV2 },
}: {
  page: SkuImages;
}) {
  const { model, resolution, aspectRatio } = form;
  const isStandardSize = model === 'image_gpt';
  const summary = [imageModelDisplayName(model), aspectRatio, isStandardSize ? '标准尺寸' : resolution];
  return (
    <Collapsible section title="模型 / 比例 / 清晰度" summary={summary.join(' · ')} defaultOpen>
      <div className={fields.stack}>
        <LabeledSelectField
          label="图片模型"
          value={model}
          options={MODELS.map(({ value, label }) =>
            value === 'image_gpt_2_5' && !capability.available
              ? { value, label: `${label}（暂不可用）`, disabled: true }
              : { value, label },
          )}
          note={isV2 ? capability.message : undefined}
          onChange={(chosen) => chooseModel(chosen as ImageModelId)}
        />
        <div className={styles.ratios}>
          <SegmentedControl
            label="比例"
            options={plainOptions(skuRatios(form, capability))}
            value={aspectRatio}
            onChange={(ratio) => change({ aspectRatio: ratio })}
          />
        </div>
        {isStandardSize ? (
          <FixedSetting label="分辨率" value="标准尺寸" />
        ) : (
          <LabeledSelectField
            label="分辨率"
            value={resolution}
            options={
              isV2 ? capabilityResolutionOptions(capability, resolution) : plainOptions(['1K', '2K', '4K'])
            }
            onChange={(tier) => change({ resolution: tier })}
          />
        )}
      </div>
    </Collapsible>
  );
}
