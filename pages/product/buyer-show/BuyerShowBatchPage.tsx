import { useEffect, useMemo, useRef, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { useSelector } from '../../base/useSelector';
import { capabilityTier } from '../../forms/capabilityOptions';
import { OutputDirectoryField } from '../../forms/OutputDirectoryField';
import { PaidButton } from '../../forms/price/PaidButton';
import { usePrice } from '../../forms/price/usePrice';
import { PendingRequestsLine } from '../../tasks/cards/PendingRequestsLine';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import { isOfPage } from '../../tasks/records/generationTaskStore';
import { useTasks } from '../../tasks/records/useTasks';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { ConfirmDialog } from '../../ui/ConfirmDialog';
import { DropArea } from '../../ui/DropArea';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { onFirstClick } from '../../ui/onFirstClick';
import { plainOptions } from '../../ui/selectOptions';
import fields from '../layout/fields.module.css';
import { ProductComposerPage } from '../layout/ProductComposerPage';
import type { ProductPageProps } from '../ProductPageProps';
import { BuyerShowBatch } from './BuyerShowBatch';
import { BuyerShowHistoryList } from './BuyerShowHistoryList';
import { type BuyerShowBatchOptions, missingInRows, planBuyerShowRows, type RowStep } from './BuyerShowRow';
import { BuyerShowRowView } from './BuyerShowRowView';
import { BUYER_SHOW_MODEL_LABEL, PersonChecks, StyleFields } from './buyerShowFields';
import { buyerShowPriceRequest } from './buyerShowTask';
import { useBuyerShowWorkflow } from './useBuyerShowWorkflow';

/** One set of four buyer photos for each of many product photos. */
export function BuyerShowBatchPage({ title, businessMode, apiClient, session }: ProductPageProps) {
  const [batch] = useState(() => new BuyerShowBatch(businessMode));
  useEffect(batch.followTasks, []);
  const { rows, options, run, notice } = useSelector(batch);
  const [isAsking, setAsking] = useState(false);
  const { onEvent, onPreview } = batch;
  const page = 'buyer_show_batch';
  const runner = useBuyerShowWorkflow({ apiClient, session, businessMode, page, onEvent, onPreview });
  const { capability, pending } = runner;
  const context = { apiClient, session, runner };

  const isRunning = run !== 'idle';
  const isLocked = isRunning || runner.busy;
  const countOf = (step: RowStep) => rows.filter((row) => row.step === step).length;
  const failed = countOf('failed');
  const tasks = useTasks((all) => all.filter(isOfPage(page, businessMode)));
  const { plan, retry } = useMemo(() => {
    const planOf = (kind: 'waiting' | 'failed') =>
      planBuyerShowRows(kind, rows, options, businessMode, pending, tasks);
    return { plan: planOf('waiting'), retry: planOf('failed') };
  }, [rows, options, businessMode, pending, tasks]);
  const left = isRunning ? [] : pending.filter(isUnsent);
  const hasUnsent = left.length > 0;
  const waitingRows = rows.filter(({ step }) => step === 'waiting');
  const make = (id: string) => buyerShowPriceRequest(options, businessMode, id);
  // During a run, the rows that still wait for their upload are part of it.
  const price = usePrice(apiClient, [{ make, count: isRunning ? 0 : plan.asked.length }], { left });
  const retryPrice = usePrice(apiClient, [{ make, count: retry.asked.length }]);
  const obstacle = isLocked || (capability.available ? '' : capability.message);
  const startCount = plan.asked.length;
  const startLabel = hasUnsent ? '继续生成' : startCount > 0 ? `开始生成 ${startCount} 个任务` : '开始生成';
  const importPhotos = (files: File[]) => {
    const photos = acceptedImageFiles(files);
    batch.addRows(photos);
    if (photos.length === 0) batch.tell('请上传 JPG、PNG 或 WEBP 图片', 'warning');
  };
  // Rows report their own progress, and a stop is answered by the notice.
  const isRunnerNews = runner.message.tone === 'error' ? !notice.text || !isRunning : !notice.text;

  const startButton = useRef<HTMLButtonElement>(null);
  const startRetry = () => {
    // The stop button takes the place of the pressed one, and would get its focus.
    startButton.current?.focus();
    return batch.start(context, 'failed');
  };

  const isRetryNext = failed > 0 && startCount === 0 && !hasUnsent && !isRunning;
  const listButton = isRunning ? (
    <Button
      wide
      disabled={run === 'stopped'}
      // It takes the place of the retry.
      onClick={onFirstClick(() => batch.stop(context))}
    >
      停止后续任务
    </Button>
  ) : (
    rows.length > 0 && (
      // It takes the place of the stop button, where a second press would hit it.
      <Button look="quiet" danger wide disabled={isLocked} onClick={() => setAsking(true)}>
        清空列表
      </Button>
    )
  );

  return (
    <ProductComposerPage
      title={title}
      label="批量参数"
      composer={
        <BatchSettings
          batch={batch}
          options={options}
          businessMode={businessMode}
          capability={capability}
          disabled={isLocked}
        />
      }
      foot={
        <>
          <p className={fields.note}>
            {capability.available ? capability.priceLabel || '消耗以服务端报价为准' : capability.message}
          </p>
          {!isLocked && !hasUnsent && plan.note && <p className={fields.note}>{plan.note}</p>}
          <PaidButton
            ref={startButton}
            label={startLabel}
            look={isRetryNext ? 'plain' : undefined}
            price={price}
            message={isRunnerNews ? runner.message : notice}
            missing={hasUnsent ? undefined : missingInRows(waitingRows, 'waiting', options)}
            disabled={obstacle}
            busy={isRunning}
            busyText="正在批量生成…"
            onPress={() => batch.start(context, 'waiting')}
          >
            <PendingRequestsLine
              pending={pending}
              disabled={isLocked}
              onCancel={() => batch.cancelUnsent(context)}
              suffix="，结果会自动更新"
            />
          </PaidButton>
          {failed > 0 ? (
            <PaidButton
              look={isRetryNext ? undefined : 'plain'}
              label="重试生成失败"
              price={retryPrice}
              disabled={obstacle || (hasUnsent && '请先继续生成或取消未提交请求')}
              busy={false}
              onPress={startRetry}
              beside={listButton}
            />
          ) : (
            listButton
          )}
        </>
      }
    >
      {isAsking && (
        <ConfirmDialog
          danger
          title="清空商品任务与结果？"
          description="列表中的商品和结果会被移除；已保存的图片文件仍在输出目录。"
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
          完成 {countOf('done')} / {rows.length}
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
          onFiles={importPhotos}
        >
          <b>＋ 上传商品图</b>
        </DropArea>
      </div>
      {rows.length === 0 ? (
        <p className={fields.note}>点击上方“上传商品图”开始。</p>
      ) : (
        <ul>
          {rows.map((row, index) => (
            <BuyerShowRowView
              key={row.id}
              batch={batch}
              row={row}
              position={index + 1}
              batchScene={options.scene.trim()}
              isLocked={isLocked}
            />
          ))}
        </ul>
      )}
      <BuyerShowHistoryList
        page={page}
        businessMode={businessMode}
        busy={isLocked}
        onSaveOriginal={(task, images) => {
          batch.tell('', 'neutral');
          runner.selectTask(task, images);
          return runner.saveSelected(batch.folderOf(task));
        }}
      />
    </ProductComposerPage>
  );
}

interface BatchSettingsProps {
  batch: BuyerShowBatch;
  options: BuyerShowBatchOptions;
  businessMode: BusinessMode;
  capability: RunnerCapability;
  disabled: boolean;
}

function BatchSettings({ batch, options, businessMode, capability, disabled }: BatchSettingsProps) {
  const onChange = (changes: Partial<BuyerShowBatchOptions>) => batch.changeOptions(changes);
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
            placeholder="例如：连衣裙、马克杯"
            value={options.category}
            disabled={disabled}
            onChange={(category) => onChange({ category })}
          />
          <Button disabled={disabled} onClick={() => batch.fillBlankCategories()}>
            填入空白商品类型
          </Button>
          <LabeledTextareaField
            label="批量场景说明"
            placeholder="留空行使用此说明"
            rows={2}
            value={options.scene}
            disabled={disabled}
            onChange={(scene) => onChange({ scene })}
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
