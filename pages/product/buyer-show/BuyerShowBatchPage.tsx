import { useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { capabilityTier } from '../../forms/capabilityOptions';
import { OutputDirectoryField } from '../../forms/OutputDirectoryField';
import { PaidButton } from '../../forms/price/PaidButton';
import { PendingRequestsLine } from '../../tasks/cards/PendingRequestsLine';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { ConfirmDialog } from '../../ui/ConfirmDialog';
import { DropArea } from '../../ui/DropArea';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { plainOptions } from '../../ui/selectOptions';
import fields from '../layout/fields.module.css';
import { ProductComposerPage } from '../layout/ProductComposerPage';
import type { ProductPageProps } from '../ProductPageProps';
import { BuyerShowHistoryList } from './BuyerShowHistoryList';
import { BuyerShowRowView } from './BuyerShowRowView';
import { BUYER_SHOW_MODEL_LABEL, PersonChecks, StyleFields } from './buyerShowFields';
import { type BuyerShowBatch, useBuyerShowBatch } from './useBuyerShowBatch';

/** One set of four buyer photos for each of many product photos. */
export function BuyerShowBatchPage({ title, ...props }: ProductPageProps) {
  const { businessMode } = props;
  const batch = useBuyerShowBatch(props);
  const { form, runner, failed, startCount, isRunning, isLocked } = batch;
  const { rows } = form;
  const { capability, pending } = runner;
  const [isAsking, setAsking] = useState(false);
  const obstacle = isLocked || (capability.available ? '' : capability.message);
  const startLabel = startCount > 0 ? `开始生成 ${startCount} 个任务` : '开始生成';

  const isRetryNext = failed > 0 && startCount === 0 && !batch.isContinued && !isRunning;
  const listButton = isRunning ? (
    <Button disabled={batch.isStopping} onClick={batch.stop}>
      停止后续任务
    </Button>
  ) : (
    // It takes the place of the stop button, where a second press would hit it.
    <Button look="quiet" danger disabled={isLocked} onClick={() => setAsking(true)}>
      清空列表
    </Button>
  );

  return (
    <ProductComposerPage
      title={title}
      label="批量参数"
      composer={<BatchSettings batch={batch} businessMode={businessMode} />}
      foot={
        <>
          <p className={fields.note}>
            {capability.available ? capability.priceLabel || '消耗以服务端报价为准' : capability.message}
          </p>
          <PaidButton
            label={batch.isContinued ? '继续生成' : startLabel}
            look={isRetryNext ? 'plain' : undefined}
            price={batch.price}
            message={batch.message}
            offer={batch.offer}
            missing={batch.missing}
            disabled={obstacle || batch.obstacle}
            busy={isRunning}
            busyText="正在批量生成…"
            onPress={batch.start}
          >
            <PendingRequestsLine
              pending={pending}
              disabled={isLocked}
              onCancel={batch.cancelUnsent}
              suffix="，结果会自动更新"
            />
          </PaidButton>
          {rows.length > 0 && (
            <PaidButton
              look={isRetryNext ? undefined : 'plain'}
              label="重试生成失败"
              price={batch.retryPrice}
              disabled={obstacle || batch.retryObstacle}
              busy={false}
              onPress={batch.retry}
              beside={listButton}
            />
          )}
        </>
      }
    >
      {isAsking && (
        <ConfirmDialog
          danger
          title="清空商品列表？"
          description="只移除列表中的商品；生成结果和已保存的图片都会保留。"
          confirmLabel="确认清空"
          onConfirm={() => {
            setAsking(false);
            batch.clear();
          }}
          onCancel={() => setAsking(false)}
        />
      )}
      <header className={fields.heading}>
        <h2>商品任务与结果</h2>
        <p className={fields.note}>
          完成 {batch.done} / {rows.length}
          {failed > 0 && ` · 失败 ${failed}`}
        </p>
      </header>
      <div data-field="photos">
        <DropArea
          label="批量导入商品图"
          multiple
          refusesItself
          takesPastes
          disabled={isLocked}
          onFiles={batch.importPhotos}
        >
          <b>＋ 上传商品图</b>
        </DropArea>
      </div>
      {rows.length === 0 ? (
        <p className={fields.note}>点击上方“上传商品图”开始。</p>
      ) : (
        <ul>
          {batch.states.map((state, index) => (
            <BuyerShowRowView
              key={state.row.id}
              {...state}
              changeRow={batch.changeRow}
              removeRow={batch.removeRow}
              refusePhoto={batch.refusePhoto}
              position={index + 1}
              isLocked={isLocked}
            />
          ))}
        </ul>
      )}
      <BuyerShowHistoryList
        page="buyer_show_batch"
        businessMode={businessMode}
        busy={isLocked}
        onSaveOriginal={batch.saveOriginal}
      />
    </ProductComposerPage>
  );
}

interface BatchSettingsProps {
  batch: BuyerShowBatch;
  businessMode: BusinessMode;
}

function BatchSettings({ batch, businessMode }: BatchSettingsProps) {
  const { form, runner, isLocked: disabled, changeOptions: onChange } = batch;
  const { options } = form;
  const { capability } = runner;
  const optionFields = { options, disabled, hasReference: true, onChange };
  return (
    <>
      <div className={fields.stack}>
        <p className={fields.heading}>
          <b>批量参数</b>
          <span className={fields.note}>{BUYER_SHOW_MODEL_LABEL}</span>
        </p>
        <div className={fields.widePair}>
          <LabeledSelectField
            label="母图清晰度"
            options={['1K', '2K', '4K'].map((value) => ({
              value,
              label: value,
              disabled: capabilityTier(capability, value)?.disabled ?? true,
            }))}
            value={options.resolution}
            disabled={disabled}
            onChange={(resolution) => onChange({ resolution })}
          />
          <LabeledSelectField
            label="单图比例"
            options={plainOptions(['1:1', '3:4', '9:16'])}
            value={options.ratio}
            disabled={disabled}
            onChange={(ratio) => onChange({ ratio })}
          />
        </div>
      </div>
      <Collapsible section title="高级设置" defaultOpen>
        <div className={fields.stack}>
          <StyleFields {...optionFields} />
          <div className={fields.pair}>
            <PersonChecks {...optionFields} modelHint="每行的一组四张共用另一位模特" />
          </div>
        </div>
      </Collapsible>
      <Collapsible section title="批量填写" defaultOpen>
        <div className={fields.stack}>
          <LabeledInputField
            label="批量商品类型"
            placeholder="留空行使用此类型，例如：马克杯"
            data-field="category"
            disabled={disabled}
            {...batch.field('category')}
          />
          <Button disabled={disabled} onClick={batch.fillBlankCategories}>
            填入空白商品类型
          </Button>
          <LabeledTextareaField
            label="批量场景说明"
            placeholder="留空行使用此说明"
            rows={2}
            disabled={disabled}
            {...batch.field('scene')}
          />
        </div>
      </Collapsible>
      <OutputDirectoryField
        page="buyer_show_batch"
        businessMode={businessMode}
        value={options.outputDir}
        disabled={disabled}
        onValueChange={(outputDir) => onChange({ outputDir })}
      />
    </>
  );
}
