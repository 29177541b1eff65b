import { tileFileSize } from '../../../../contracts/values/collage';
import { workspaceLabelForTemplate } from '../../../../contracts/values/pages';
import { capabilityRatioOptions, capabilityResolutionOptions } from '../../../forms/capabilityOptions';
import { ImageModelSelector } from '../../../forms/ImageModelSelector';
import { pageForTemplate } from '../../../templates/store/templatePages';
import { Checkbox } from '../../../ui/Checkbox';
import { Collapsible } from '../../../ui/Collapsible';
import { FixedSetting } from '../../../ui/FixedSetting';
import { LabeledSelectField } from '../../../ui/LabeledSelectField';
import { SectionHeader } from '../../../ui/SectionHeader';
import { StatusLine } from '../../../ui/StatusLine';
import { usesVessa35 } from '../BatchForm';
import type { BatchKind } from '../BatchKind';
import { templatePrompt, vessa30TileSize } from '../batchLineBody';
import {
  BATCH_VIDEO_DURATIONS,
  BATCH_VIDEO_MODEL_OPTIONS,
  BATCH_VIDEO_RATIOS,
  BATCH_VIDEO_RESOLUTIONS,
  batchVideoSize,
} from '../batchVideo';
import type { BatchPageState } from '../useBatchPage';
import type { TickedTemplates } from '../useTickedTemplates';
import styles from './BatchPage.module.css';

export function BatchParameters({ page, isKindFixed }: { page: BatchPageState; isKindFixed: boolean }) {
  const { kind, businessMode, draft } = page.form;
  const { imageModel } = draft;
  const isCross = businessMode === 'crossBorder';
  // Videos are made of their scripts.
  const showsTemplates = kind === 'detail' && page.templates.all.length > 0;
  const usesTemplates = showsTemplates && !usesVessa35(page.form);
  return (
    <>
      <SectionHeader title="批量参数" subtitle={usesTemplates ? '勾选本次使用的模板。' : undefined} />
      <div className={styles.fields}>
        {!isKindFixed && (
          <LabeledSelectField
            label="任务类型"
            value={kind}
            options={[
              { value: 'detail', label: isCross ? '跨境详情页' : '详情页生成' },
              { value: 'video', label: isCross ? '跨境视频' : '视频生成' },
            ]}
            onChange={(next) => page.changeKind(next as BatchKind)}
          />
        )}
        {kind === 'detail' ? (
          <FixedSetting label="详情页方案" value="9 张详情页方案" />
        ) : (
          <VideoSettings page={page} />
        )}
      </div>
      <ImageModelSelector
        page={kind}
        value={imageModel}
        onChange={page.changeImageModel}
        gpt25Capability={page.capability}
      />
      {usesVessa35(page.form) && <MotherImageSettings page={page} />}
      {kind === 'detail' && imageModel === 'image_gpt' && (
        <CollageNote collage="1K" tile={vessa30TileSize(page.templates.ticked)} />
      )}
      {kind === 'detail' && imageModel === 'image_nanoBanana2' && <CollageNote collage="4K" />}
      {showsTemplates && <TemplateChoice templates={page.templates} isUsed={usesTemplates} />}
      <Collapsible title="生成与保存说明">
        <p className={styles.note}>
          点击开始后按上方输出目录自动保存。每条线路单独显示进度，生成完成一条会自动保存一条，不再显示总任务进度。
        </p>
      </Collapsible>
    </>
  );
}

function MotherImageSettings({ page }: { page: BatchPageState }) {
  const { capability, isBusy } = page;
  const { size, blockMessage } = page.mother;
  const { imageRatio: ratio, imageResolution: resolution } = page.form.draft;
  return (
    <div className={styles.fields}>
      <LabeledSelectField
        label="母图比例"
        value={ratio}
        options={capabilityRatioOptions(capability, { resolution, ratio }, '当前清晰度不可用')}
        disabled={isBusy}
        onChange={(imageRatio) => page.changeDraft({ imageRatio })}
      />
      <LabeledSelectField
        label="母图清晰度"
        value={resolution}
        options={capabilityResolutionOptions(capability, resolution)}
        disabled={isBusy}
        onChange={(imageResolution) => page.changeDraft({ imageResolution })}
      />
      <CollageNote collage={size || '待选择有效比例'} tile={tileFileSize(size, 3, ratio)} />
      <StatusLine message={blockMessage} tone="error" />
    </div>
  );
}

/** `tile` is the size of a saved picture, where the client decides it. */
function CollageNote({ collage, tile }: { collage: string; tile?: string }) {
  return (
    <p className={styles.note}>
      {collage} 母图，3 × 3 等分保存；最终扣点以服务端报价和回执为准。
      {tile && `单张约 ${tile}。`}
    </p>
  );
}

const optionsOf = (values: readonly string[], unit = '') =>
  values.map((value) => ({ value, label: `${value}${unit}` }));

function VideoSettings({ page }: { page: BatchPageState }) {
  const { videoModel, videoRatio, videoResolution, videoDuration } = page.form.draft;
  const { ids, message } = page.videoModels;
  const offered = BATCH_VIDEO_MODEL_OPTIONS.filter(({ value }) => ids.includes(value));
  const hasModel = offered.length > 0;
  return (
    <>
      <LabeledSelectField
        label="视频模型"
        value={hasModel ? videoModel : ''}
        options={hasModel ? offered : [{ value: '', label: '暂无可用模型' }]}
        disabled={!hasModel}
        note={message || '仅可选择服务端当前开放的模型；最终扣点以服务端返回为准。'}
        onChange={(value) => page.changeDraft({ videoModel: value })}
      />
      <LabeledSelectField
        label="画面比例"
        value={videoRatio}
        options={optionsOf(BATCH_VIDEO_RATIOS)}
        onChange={(value) => page.changeDraft({ videoRatio: value })}
      />
      <LabeledSelectField
        label="分辨率"
        value={videoResolution}
        options={optionsOf(BATCH_VIDEO_RESOLUTIONS)}
        note={`提交尺寸：${batchVideoSize(videoResolution, videoRatio)}`}
        onChange={(value) => page.changeDraft({ videoResolution: value })}
      />
      <LabeledSelectField
        label="视频时长"
        value={videoDuration}
        options={optionsOf(BATCH_VIDEO_DURATIONS, '秒')}
        onChange={(value) => page.changeDraft({ videoDuration: value })}
      />
    </>
  );
}

function TemplateChoice({ templates, isUsed }: { templates: TickedTemplates; isUsed: boolean }) {
  const { all, ticked, tick } = templates;
  return (
    <div className={styles.fields}>
      <h3 className={styles.heading}>
        模板选择 <span className={styles.tag}>默认并发 3</span>
      </h3>
      <div className={styles.templates}>
        {all.map((template) => (
          <div key={template.id}>
            <Checkbox
              checked={isUsed && ticked.includes(template)}
              disabled={!isUsed}
              onChange={(isTicked) => tick(template.clientTemplateId, isTicked)}
            >
              <span>
                {template.name}
                <small className={styles.note}>
                  {workspaceLabelForTemplate(pageForTemplate(template), template.businessMode)}
                </small>
              </span>
            </Checkbox>
            {isUsed && (
              <Collapsible title="查看提示词">
                <p className={styles.prompt}>{templatePrompt(template) || '此模板没有提示词。'}</p>
              </Collapsible>
            )}
          </div>
        ))}
      </div>
      <p className={styles.note}>
        {isUsed
          ? '每条线路默认同时执行 3 个模板；超过 3 个时，剩余模板在当前线路内排队。'
          : 'Vessa 3.5 直接按商品图生成，不使用模板。'}
      </p>
    </div>
  );
}
