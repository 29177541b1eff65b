import { imageModelOptions } from '../../../contracts/values/imageModels';
import { BatchStatus } from '../../forms/batch/BatchStatus';
import { capabilityRatioOptions, capabilityResolutionOptions } from '../../forms/capabilityOptions';
import { PromptComposer } from '../../forms/PromptComposer';
import { GenerationResultsPanel } from '../../tasks/cards/GenerationResultsPanel';
import { Button } from '../../ui/Button';
import { ComposerPage } from '../../ui/ComposerPage';
import { FolderPath } from '../../ui/FolderPath';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { StatusLine } from '../../ui/StatusLine';
import { plainOptions } from '../../ui/selectOptions';
import { CloneOptions } from './CloneOptions';
import { type CloneForm, LEGACY_RATIOS } from './cloneOrder';
import { assignCloneRoles } from './cloneRoles';
import styles from './HotClonePage.module.css';
import { type HotCloneOptions, useHotClone } from './useHotClone';

const only = (value: string, label = value) => [{ value, label }];

/** Replaces the product in a best-seller's picture with the user's own. */
export function HotClonePage(options: HotCloneOptions) {
  const page = useHotClone(options);
  const { form, change, capability, price, isV2 } = page;

  const modelOptions = imageModelOptions
    .filter(({ id }) => id === 'image_gpt' || id === 'image_gpt_2_5')
    .map(({ id, label }) => ({
      value: id,
      label,
      disabled: id === 'image_gpt_2_5' && !capability.available,
    }));

  return (
    <ComposerPage
      label="爆款参考控制台"
      composer={
        <>
          <HiddenHeading level={2}>爆款参考控制台</HiddenHeading>
          <PromptComposer
            uploadLabel="上传参考/商品图"
            uploadNote="第1张参考图，第2张自有商品图"
            defaultImageRole="reference"
            assignImageRoles={assignCloneRoles}
            imageReorderable
            onImagesChange={page.changeImages}
            promptPlaceholder="描述希望保留的构图、氛围、姿势或商品展示重点。发布前请人工确认合规。"
            promptValue={form.wish}
            onPromptChange={page.changeWish}
            model={form.model}
            modelOptions={modelOptions}
            onModelChange={(model) => change({ model: model as CloneForm['model'] })}
            ratio={form.ratio}
            ratioOptions={isV2 ? capabilityRatioOptions(capability, form) : plainOptions(LEGACY_RATIOS)}
            onRatioChange={(ratio) => change({ ratio })}
            resolution={isV2 ? form.resolution : '1K'}
            resolutionOptions={
              isV2 ? capabilityResolutionOptions(capability, form.resolution) : only('1K', '标准尺寸')
            }
            onResolutionChange={(resolution) => change({ resolution })}
            format="JPEG"
            formatOptions={only('JPEG')}
            count={page.count}
            countOptions={only(String(page.count), `${page.count} 张`)}
            extraParameterSlot={<CloneOptions form={form} onChange={change} />}
            toolbarActionSlot={
              <>
                <div className={styles.folder}>
                  <FolderPath path={page.outputDir} placeholder="请选择保存目录" />
                  <Button onClick={page.chooseFolder}>选择</Button>
                </div>
                {isV2 && capability.available && (
                  <p className={styles.note}>点击生成后自动核算费用并提交；最终扣点以服务端为准。</p>
                )}
              </>
            }
            price={price}
            message={page.message}
            offer={page.offer}
            missing={page.missing}
            submitLabel={page.submitLabel}
            submitDisabled={page.obstacle || Boolean(page.error)}
            loading={page.isBusy}
            error={page.error}
            onContinuePreparedRequest={page.left.length > 0 ? page.generate : undefined}
            onSubmit={page.generate}
            footerSlot={
              <>
                <BatchStatus batch={page} resaveLabel="保存原任务结果" />
                {isV2 && !capability.available && <StatusLine message={capability.message} tone="warning" />}
                <StatusLine message={page.hint} tone="neutral" />
              </>
            }
          />
        </>
      }
    >
      <HiddenHeading>{options.title}</HiddenHeading>
      <GenerationResultsPanel
        businessMode={options.businessMode}
        page="hot_clone"
        hidesSummaries
        emptyTitle="暂无爆款复刻任务"
        emptyDescription="添加参考图和商品图后开始生成。"
        onRestore={page.restore}
        onRegenerate={page.regenerate}
      />
    </ComposerPage>
  );
}
