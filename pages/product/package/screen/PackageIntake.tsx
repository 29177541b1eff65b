import { Trash2 } from 'lucide-react';
import { memo, useState } from 'react';
import { Button } from '../../../ui/Button';
import { Checkbox } from '../../../ui/Checkbox';
import { ConfirmDialog } from '../../../ui/ConfirmDialog';
import { DropArea } from '../../../ui/DropArea';
import { FilePreviewImage } from '../../../ui/FilePreviewImage';
import { IconButton } from '../../../ui/IconButton';
import { LabeledInputField } from '../../../ui/LabeledInputField';
import { LabeledSelectField } from '../../../ui/LabeledSelectField';
import { onFirstClick } from '../../../ui/onFirstClick';
import { SectionHeader } from '../../../ui/SectionHeader';
import { UploadLabel } from '../../../ui/UploadLabel';
import { useFileDrop } from '../../../ui/useFileDrop';
import { useHandler } from '../../../ui/useHandler';
import fields from '../../layout/fields.module.css';
import {
  type PackageEngine,
  type PackageForm,
  type PackageProductItem,
  packageSkuQuantities,
  productOrdinalLabel,
} from '../PackageForm';
import {
  PACKAGE_STEP_LABELS,
  PACKAGE_STEP_ORDER,
  type PackageStep,
  packageOutputCount,
} from '../packageSteps';
import type { ProductPackage } from '../useProductPackage';
import styles from './PackageIntake.module.css';

interface PackageProductProps {
  product: PackageProductItem;
  index: number;
  onRename(index: number, name: string): void;
  onRemove(index: number): void;
}

/** A form can have a hundred of them, so typing and the progress of tasks renders only what has changed. */
const PackageProduct = memo(function PackageProduct({
  product,
  index,
  onRename,
  onRemove,
}: PackageProductProps) {
  return (
    <li className={styles.product}>
      <FilePreviewImage file={product.file} alt="" />
      <p className={fields.note}>
        <span>{productOrdinalLabel(index)}</span>
        原文件名：{product.file.name}
      </p>
      <LabeledInputField
        label="商品名"
        placeholder="填写商品名，用于主图和详情页匹配"
        value={product.name}
        onChange={(name) => onRename(index, name)}
      />
      <IconButton
        icon={Trash2}
        label="删除商品图"
        aria-description={product.name || product.file.name}
        onClick={onFirstClick(() => onRemove(index))}
      />
    </li>
  );
});

export function PackageProducts({ page }: { page: ProductPackage }) {
  const { products } = page.form;
  const change = (changed: (products: PackageForm['products']) => PackageForm['products']) =>
    page.edit((form) => ({ ...form, products: changed(form.products) }));
  const onRename = useHandler((index: number, name: string) =>
    change((items) => items.map((item, place) => (place === index ? { ...item, name } : item))),
  );
  const onRemove = useHandler((index: number) => change((items) => items.toSpliced(index, 1)));
  const { onPaste } = useFileDrop(page.addProducts).target;
  const [isAsking, setAsking] = useState(false);
  return (
    // The upload area takes its own pastes.
    <div
      className={fields.stack}
      data-field="photos"
      onPaste={(event) => event.defaultPrevented || onPaste(event)}
    >
      <SectionHeader title="商品素材" subtitle="批量上传商品图，并为每个商品单独填写商品名。" />
      <DropArea label="批量上传商品图" multiple refusesItself takesPastes onFiles={page.addProducts}>
        <UploadLabel>批量上传商品图</UploadLabel>
        可一次选择多张，也可以后续继续补传。
      </DropArea>
      <SectionHeader
        title="已上传商品"
        right={
          products.length === 0 ? (
            <span className={fields.note}>0 张</span>
          ) : (
            <Button look="quiet" size="small" className={fields.action} onClick={() => setAsking(true)}>
              清空列表
            </Button>
          )
        }
      />
      {isAsking && (
        <ConfirmDialog
          danger
          title="清空已上传商品？"
          description="列表中的商品图和商品名会被移除；已生成的图片仍在输出目录。"
          confirmLabel="确认清空"
          onConfirm={() => {
            setAsking(false);
            page.clearProducts();
          }}
          onCancel={() => setAsking(false)}
        />
      )}
      {products.length === 0 && (
        <p className={fields.note}>上传后按商品一、商品二、商品三显示，每个商品可单独填写商品名。</p>
      )}
      <ul>
        {products.map((product, index) => (
          <PackageProduct
            key={product.id}
            product={product}
            index={index}
            onRename={onRename}
            onRemove={onRemove}
          />
        ))}
      </ul>
    </div>
  );
}

function contentAmount(form: PackageForm, step: PackageStep): string {
  if (step !== 'sku_images') return `${packageOutputCount(step)} 张`;
  return form.sku_images.enabled ? `${packageSkuQuantities(form).length} 组` : '可选';
}

export function PackageContents({
  page,
  onConfigure,
}: {
  page: ProductPackage;
  onConfigure(step: PackageStep): void;
}) {
  const { form, v2Obstacle } = page;
  const priceHint = page.runners.main_images.capability.priceLabel || '各步骤独立选择服务端开放的档位';
  return (
    <>
      <div data-field="contents">
        <SectionHeader title="生成内容" />
        {PACKAGE_STEP_ORDER.map((step) => (
          <div key={step} className={fields.spread}>
            <Checkbox
              checked={form[step].enabled}
              onChange={(enabled) => page.changeStep(step, { enabled })}
              onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.click()}
            >
              {PACKAGE_STEP_LABELS[step]} · {contentAmount(form, step)}
            </Checkbox>
            <Button
              look="quiet"
              size="small"
              className={fields.action}
              aria-label={`配置${PACKAGE_STEP_LABELS[step]}`}
              onClick={() => onConfigure(step)}
            >
              配置
            </Button>
          </div>
        ))}
      </div>
      <LabeledSelectField
        label="素材包模型"
        aria-label="图片模型"
        value={form.engine}
        disabled={page.isBusy}
        options={[
          { value: 'legacy', label: '原有模型配置' },
          { value: 'image_gpt_2_5', label: 'Vessa 3.5（支持 4K）', disabled: v2Obstacle !== '' },
        ]}
        note={
          page.isV2
            ? `${priceHint}；整包消耗以服务端为准。`
            : '各步骤分别选择模型；详情页沿用Vessa3.0生成链路，SKU 可选Vessa2.0、2.1、3.0，固定 1K。实际扣点以服务端回执为准。'
        }
        onChange={(engine) => page.changeEngine(engine as PackageEngine)}
      />
      <p className={fields.note}>{v2Obstacle}</p>
    </>
  );
}
