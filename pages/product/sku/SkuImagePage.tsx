import { memo } from 'react';
import { BatchStatus } from '../../forms/batch/BatchStatus';
import { OutputDirectoryField } from '../../forms/OutputDirectoryField';
import { PaidButton } from '../../forms/price/PaidButton';
import { GenerationResultsPanel } from '../../tasks/cards/GenerationResultsPanel';
import { FilePreviewImage } from '../../ui/FilePreviewImage';
import fields from '../layout/fields.module.css';
import { ProductComposerPage } from '../layout/ProductComposerPage';
import type { ProductPageProps } from '../ProductPageProps';
import { SkuModelPanel, SkuPhotos, SkuQuantityPanel } from './SkuFields';
import styles from './SkuImagePage.module.css';
import { skuPackLabel } from './skuPresets';
import { useSkuImages } from './useSkuImages';

/** Editing the form doesn't render the cards again. */
const SkuResults = memo(GenerationResultsPanel);

/** One picture for each pack quantity, from one product photo. */
export function SkuImagePage(props: ProductPageProps) {
  const { title, businessMode } = props;
  const page = useSkuImages(props);
  const { productFile, outputDir } = page.form;
  return (
    <ProductComposerPage
      title={title}
      label="SKU 图片设置"
      composer={
        <>
          <SkuPhotos page={page} />
          <SkuQuantityPanel page={page} />
          <SkuModelPanel page={page} />
        </>
      }
      foot={
        <>
          <p>
            将生成：<b>{page.quantities.map(skuPackLabel).join('、') || '未选择'}</b>
          </p>
          <OutputDirectoryField
            page="sku_image"
            label="保存位置"
            businessMode={businessMode}
            value={outputDir}
            onValueChange={(folder) => page.change({ outputDir: folder })}
          />
          {page.isV2 && <p className={fields.note}>点击生成后逐个 SKU 提交，最终消耗以服务端确认为准。</p>}
          <PaidButton
            label={page.submitLabel}
            price={page.price}
            message={page.message}
            offer={page.offer}
            missing={page.missing}
            disabled={page.obstacle}
            busy={page.isBusy}
            busyText={page.submitLabel}
            onPress={page.generate}
          >
            <BatchStatus batch={page} resaveLabel="重新保存所选结果" />
          </PaidButton>
        </>
      }
    >
      <div className={styles.wall}>
        {productFile && (
          <div className={styles.reference} title="当前上传的商品参考，不是生成结果">
            商品参考
            <FilePreviewImage file={productFile} alt={`当前商品参考：${productFile.name}`} />
          </div>
        )}
        <SkuResults
          page="sku_image"
          businessMode={businessMode}
          appearance="workspace"
          hidesSummaries
          headingTitle="SKU 组合结果"
          emptyTitle="暂无 SKU 任务"
          emptyDescription="添加商品和规格后开始生成。"
          onRestore={page.restore}
          onRegenerate={page.regenerate}
        />
      </div>
    </ProductComposerPage>
  );
}
