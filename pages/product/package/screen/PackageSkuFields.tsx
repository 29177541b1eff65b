import { DropArea } from '../../../ui/DropArea';
import { SectionHeader } from '../../../ui/SectionHeader';
import { UploadLabel } from '../../../ui/UploadLabel';
import fields from '../../layout/fields.module.css';
import { PhotoSlot } from '../../layout/PhotoSlot';
import { SkuQuantityChecks, SkuStyleSelects } from '../../sku/SkuChoiceFields';
import { SKU_MAX_QUANTITY } from '../../sku/skuPresets';
import type { ProductPackage } from '../useProductPackage';

/** The field may be empty while the user types; that counts as 1. */
const limitedQuantity = (typed: string): string =>
  typed && String(Math.min(SKU_MAX_QUANTITY, Math.max(1, Number(typed) || 1)));

export function PackageSkuFields({ page }: { page: ProductPackage }) {
  const sku = page.form.sku_images;
  const { referenceFiles } = sku;
  const change = ({ custom, ...changes }: Partial<typeof sku>) =>
    page.changeStep(
      'sku_images',
      custom === undefined ? changes : { ...changes, custom: limitedQuantity(custom) },
    );
  return (
    <>
      <DropArea label="SKU 风格参考图" multiple refusesItself onFiles={page.addReferences}>
        <UploadLabel>SKU 风格参考图，可选</UploadLabel>
        最多 3 张，只参考背景、光影、构图或整体风格。
      </DropArea>
      {referenceFiles.length > 0 && (
        <div className={fields.row}>
          {referenceFiles.map((file, place) => (
            <PhotoSlot
              // biome-ignore lint/suspicious/noArrayIndexKey: the same file may be chosen twice
              key={place}
              label={`替换风格参考图 ${place + 1}`}
              file={file}
              onFiles={(files) => page.addReferences(files, place)}
              remove={{
                label: '删除风格参考图',
                onClick: () => change({ referenceFiles: referenceFiles.toSpliced(place, 1) }),
              }}
            />
          ))}
        </div>
      )}
      <div className={fields.stack}>
        <SectionHeader title="SKU 数量，可多选" />
        <SkuQuantityChecks form={sku} onChange={change} />
        <div className={fields.pair}>
          <SkuStyleSelects form={sku} onChange={change} styleLabel="展示风格" />
        </div>
      </div>
    </>
  );
}
