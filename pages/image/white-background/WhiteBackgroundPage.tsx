import type { ImageModelId } from '../../../contracts/values/imageModels';
import { BatchStatus } from '../../forms/batch/BatchStatus';
import { capabilityObstacle, capabilityResolutionOptions } from '../../forms/capabilityOptions';
import { DraftBoundTextarea } from '../../forms/DraftBoundField';
import { OutputDirectoryField } from '../../forms/OutputDirectoryField';
import { PaidButton } from '../../forms/price/PaidButton';
import { ComposerPage } from '../../ui/ComposerPage';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { useWhiteBackground, type WhiteBackgroundOptions } from './useWhiteBackground';
import styles from './WhiteBackgroundPage.module.css';
import { WhitePhotos } from './WhitePhotos';
import { WhiteResults } from './WhiteResults';
import { hasFixedSize, WHITE_BG_MODEL_OPTIONS, whiteResolutionOptions } from './whiteBackgroundModels';

/** Product photos become pictures on pure white, many at a time. */
export function WhiteBackgroundPage(options: WhiteBackgroundOptions) {
  const { businessMode } = options;
  const page = useWhiteBackground(options);
  const { form, capability } = page;
  const modelName = WHITE_BG_MODEL_OPTIONS.find(({ value }) => value === form.model)?.label;

  return (
    <ComposerPage
      label="白底图设置"
      composer={
        <>
          <WhitePhotos photos={page.pictures} onChoose={page.choosePhotos} onRemove={page.removePhoto} />
          <div className={styles.wish}>
            <DraftBoundTextarea
              page="white"
              businessMode={businessMode}
              name="product_type"
              label="商品类型与补充要求"
              placeholder="填写商品类型或补充要求，例如：保温杯、连衣裙、护肤品，主体完整居中，白底干净。"
              onValueChange={page.changeWish}
            />
          </div>
          <div className={styles.choices}>
            <LabeledSelectField
              label="图片模型"
              value={form.model}
              options={WHITE_BG_MODEL_OPTIONS.map(({ value, label }) =>
                value === 'image_gpt_2_5' && !capability.available
                  ? { value, label: `${label}（暂不可用）`, disabled: true }
                  : { value, label },
              )}
              onChange={(model) => page.changeModel(model as ImageModelId)}
            />
            <LabeledSelectField label="输出比例" value="1:1" options={[{ value: '1:1', label: '1:1' }]} />
            <LabeledSelectField
              label="清晰度"
              value={form.resolution}
              options={
                page.isV2
                  ? capabilityResolutionOptions(capability, form.resolution)
                  : whiteResolutionOptions(form.model)
              }
              disabled={hasFixedSize(form.model)}
              onChange={page.changeResolution}
              error={page.isV2 ? capabilityObstacle(capability, form.resolution) : undefined}
            />
            {hasFixedSize(form.model) && (
              <p className={styles.note}>{modelName} 白底图固定 2K、1:1；实际扣点以服务端回执为准。</p>
            )}
          </div>
          <OutputDirectoryField
            page="white"
            businessMode={businessMode}
            value={page.outputDir}
            onValueChange={page.changeOutputDir}
          />
          {page.isV2 && capability.available && (
            <p className={styles.note}>点击生成后逐张提交，最终消耗以服务端确认为准。</p>
          )}
        </>
      }
      foot={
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
      }
    >
      <HiddenHeading>白底图</HiddenHeading>
      <WhiteResults businessMode={businessMode} onRestore={page.restore} onRegenerate={page.regenerate} />
    </ComposerPage>
  );
}
