import { useState } from 'react';
import { PaidButton } from '../../forms/price/PaidButton';
import { settledPrice } from '../../forms/price/Price';
import { Collapsible } from '../../ui/Collapsible';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { SectionHeader } from '../../ui/SectionHeader';
import { UploadDropCard } from '../../ui/UploadDropCard';
import { FormFirstPage } from '../layout/FormFirstPage';
import fields from '../layout/fields.module.css';
import type { ProductPageProps } from '../ProductPageProps';
import { ContentCopyResult } from './ContentCopyResult';
import { COPY_KINDS, type CopyKind } from './copyKinds';
import { useContentCopy } from './useContentCopy';

export const XiaohongshuNotePage = (props: ProductPageProps) => (
  <ContentCopyPage {...props} kind="xiaohongshu" />
);
export const DouyinPostPage = (props: ProductPageProps) => <ContentCopyPage {...props} kind="douyin" />;

/** Marketing copy for one product, from a few facts. */
function ContentCopyPage({ kind, title, apiClient }: ProductPageProps & { kind: CopyKind }) {
  const page = useContentCopy(kind, title, apiClient);
  const { field } = page;
  const texts = COPY_KINDS[kind];
  // For the writer to look at: no request carries it.
  const [photos, setPhotos] = useState<File[]>([]);
  return (
    <FormFirstPage
      title={title}
      label="文案设置"
      composer={
        <>
          <div className={fields.stack}>
            <SectionHeader title="商品图片" subtitle="仅供自己对照，不会发送" />
            <UploadDropCard
              title="商品图片"
              note="点击选择本地参考图"
              compact
              files={photos}
              onFilesSelected={setPhotos}
            />
          </div>
          <div className={fields.stack}>
            <LabeledInputField
              label="商品名称"
              placeholder="例如：针织连衣裙、护肤面霜"
              {...field('product_name')}
            />
            <LabeledInputField label="商品类目" placeholder="例如：服装、美妆、家居" {...field('category')} />
          </div>
          <div className={fields.stack}>
            <LabeledTextareaField
              label="核心卖点"
              placeholder="支持多行输入，写清楚主要卖点和使用理由"
              {...field('selling_points')}
            />
            <LabeledInputField
              label="目标人群"
              placeholder="例如：通勤女生、宝妈、租房人群"
              {...field('target_audience')}
            />
            <div className={fields.widePair}>
              <LabeledSelectField
                label={texts.typeLabel}
                options={texts.contentTypes}
                {...field('content_type')}
              />
              <LabeledSelectField label={texts.toneLabel} options={texts.tones} {...field('tone')} />
            </div>
          </div>
          <Collapsible title="补充发布信息与审核">
            <div className={fields.stack}>
              <LabeledTextareaField
                label="使用场景"
                rows={2}
                placeholder="例如：日常通勤、居家收纳、旅行携带"
                {...field('usage_scene')}
              />
              <LabeledInputField label={texts.offerLabel} placeholder="可选" {...field('offer')} />
              <LabeledTextareaField
                label="避免提到的内容"
                rows={2}
                placeholder="可选，例如：不要写具体功效、不要出现品牌对比"
                {...field('avoid_terms')}
              />
              <p className={fields.note}>{texts.reviewNote}</p>
            </div>
          </Collapsible>
        </>
      }
      foot={
        <PaidButton
          label={texts.button}
          price={settledPrice}
          missing={page.missing}
          busy={page.isBusy}
          busyText="生成中"
          onPress={page.generate}
        />
      }
    >
      <ContentCopyResult
        kind={kind}
        runtime={page.runtime}
        texts={page.texts}
        openId={page.openId}
        unreadIds={page.unreadIds}
        body={page.body}
        copyNotice={page.copyNotice}
        onCopy={page.copy}
        onBodyChange={page.changeBody}
        onOpen={page.open}
      />
    </FormFirstPage>
  );
}
