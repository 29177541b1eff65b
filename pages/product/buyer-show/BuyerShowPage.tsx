import { Upload } from 'lucide-react';
import { capabilityRatioOptions, capabilityResolutionOptions } from '../../forms/capabilityOptions';
import { PaidButton } from '../../forms/price/PaidButton';
import { PendingRequestsLine } from '../../tasks/cards/PendingRequestsLine';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { FolderPath } from '../../ui/FolderPath';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { StatusLine } from '../../ui/StatusLine';
import fields from '../layout/fields.module.css';
import { PhotoSlot } from '../layout/PhotoSlot';
import { ProductComposerPage } from '../layout/ProductComposerPage';
import type { ProductPageProps } from '../ProductPageProps';
import { BuyerCommentBox } from './BuyerCommentBox';
import { BuyerShowHistoryList } from './BuyerShowHistoryList';
import styles from './BuyerShowPage.module.css';
import { BUYER_SHOW_MODEL_LABEL, PersonChecks, StyleFields } from './buyerShowFields';
import { useBuyerShow } from './useBuyerShow';

type BuyerShow = ReturnType<typeof useBuyerShow>;

/** One product photo becomes four photos in a buyer's style. */
export function BuyerShowPage(props: ProductPageProps) {
  const { title, businessMode } = props;
  const page = useBuyerShow(props);
  const { runner, isBusy } = page;
  const hasComments = businessMode === 'domestic';
  return (
    <ProductComposerPage
      title={title}
      label="买家秀设置"
      composer={<BuyerShowComposer page={page} hasComments={hasComments} />}
      foot={
        <>
          {!runner.capability.available && (
            <div className={fields.spread}>
              <StatusLine message={runner.capability.message} tone="neutral" />
              <Button size="small" disabled={isBusy} onClick={runner.refreshCapability}>
                重试连接
              </Button>
            </div>
          )}
          <PaidButton
            label={page.submitLabel}
            price={page.price}
            message={page.status}
            offer={page.offer}
            missing={page.missing}
            disabled={page.obstacle}
            busy={isBusy}
            busyText="正在处理"
            onPress={page.generate}
          >
            <PendingRequestsLine pending={runner.pending} onCancel={page.cancelUnsent} />
          </PaidButton>
        </>
      }
    >
      <header className={fields.heading}>
        <h2>买家秀结果</h2>
        <p className={fields.note}>{BUYER_SHOW_MODEL_LABEL}</p>
      </header>
      <BuyerShowHistoryList
        page="buyer_show"
        businessMode={businessMode}
        busy={isBusy}
        onSaveOriginal={page.saveOriginal}
        renderComment={
          hasComments
            ? (task) => <BuyerCommentBox comments={page.comments} task={task} apiClient={props.apiClient} />
            : undefined
        }
      />
    </ProductComposerPage>
  );
}

function BuyerShowUploadSlot({ page, slot }: { page: BuyerShow; slot: 'productFile' | 'referenceFile' }) {
  const isRequired = slot === 'productFile';
  const title = isRequired ? '商品图' : '买家参考图';
  const file = page.form[slot];
  return (
    <div className={fields.stack} data-field={isRequired ? 'product' : undefined}>
      <p className={fields.heading}>
        <b>{title}</b>
        <span className={isRequired ? styles.required : styles.optional}>{isRequired ? '必填' : '可选'}</span>
      </p>
      <PhotoSlot
        label={`${file ? '替换' : '上传'}${title}`}
        inputLabel={isRequired ? title : `${title}（可选）`}
        className={styles.photo}
        file={file}
        alt={`${title}预览`}
        disabled={page.isBusy}
        onFiles={(files) => page.choosePhoto(slot, files)}
        takesPastes={isRequired}
        remove={{ label: `移除${title}`, onClick: () => page.change({ [slot]: undefined }) }}
      >
        <Upload aria-hidden />
        上传{title}
      </PhotoSlot>
    </div>
  );
}

function BuyerShowComposer({ page, hasComments }: { page: BuyerShow; hasComments: boolean }) {
  const { form, change, isBusy: disabled } = page;
  const { capability } = page.runner;
  const optionFields = {
    options: form,
    disabled,
    hasReference: Boolean(form.referenceFile),
    onChange: change,
  };
  return (
    <>
      <div className={fields.pair}>
        <BuyerShowUploadSlot page={page} slot="productFile" />
        <BuyerShowUploadSlot page={page} slot="referenceFile" />
      </div>
      <div className={styles.texts} data-field="name">
        <LabeledInputField
          label="商品名称"
          placeholder="例如：棉质外套"
          disabled={disabled}
          {...page.field('productName')}
        />
        <LabeledInputField
          label="商品类目"
          placeholder="例如：女装"
          disabled={disabled}
          {...page.field('category')}
        />
        <LabeledTextareaField
          label="使用场景"
          placeholder="例如：周末居家，窗边自然光"
          rows={3}
          disabled={disabled}
          {...page.field('scene')}
        />
      </div>
      <div className={fields.stack}>
        <div className={fields.widePair}>
          <LabeledSelectField
            label="母图清晰度"
            options={capabilityResolutionOptions(capability, form.resolution)}
            value={form.resolution}
            disabled={disabled}
            onChange={(resolution) => change({ resolution })}
          />
          <LabeledSelectField
            label="单张比例"
            options={capabilityRatioOptions(capability, form)}
            value={form.ratio}
            disabled={disabled}
            onChange={(ratio) => change({ ratio })}
          />
        </div>
        <StyleFields {...optionFields} />
      </div>
      <div className={fields.spread}>
        <PersonChecks {...optionFields} modelHint="整组四张使用另一位模特" />
        {hasComments && (
          <Checkbox checked={page.wantsComment} disabled={disabled} onChange={page.setWantsComment}>
            同时生成评语
          </Checkbox>
        )}
      </div>
      <div className={fields.row} data-field="folder">
        <FolderPath path={page.outputDir} placeholder="选择保存目录" />
        <Button disabled={disabled} onClick={page.chooseFolder}>
          选择目录
        </Button>
      </div>
    </>
  );
}
