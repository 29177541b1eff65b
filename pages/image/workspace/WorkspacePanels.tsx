import { ImageModelSelector } from '../../forms/ImageModelSelector';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import { TemplateSelectorPanel } from '../../templates/controls/TemplateSelectorPanel';
import { TemplateWorkspace } from '../../templates/controls/TemplateWorkspace';
import { PromptFieldsPanel } from './form/PromptFieldsPanel';
import { MaterialUploadPanel } from './MaterialUploadPanel';
import { RuleBox } from './RuleBox';
import type { GenerationPageProps, GenerationPageState } from './useGenerationPage';
import { VideoModelSelector } from './VideoModelSelector';
import styles from './WorkspacePanels.module.css';

/** The side column of every mode but the poster: materials, the form, models and templates. */
export function WorkspacePanels({ state, ...props }: GenerationPageProps & { state: GenerationPageState }) {
  const { page, businessMode, apiClient, session } = props;
  const { runner, choice, videoModel } = state;
  const { capability } = runner;
  const gpt25Status = {
    submitLabel: runner.pending.some(isUnsent) ? '继续生成' : '立即生成图片',
    disabled: !capability.available || runner.busy,
    message: runner.message.text ? runner.message : { text: capability.priceLabel, tone: 'neutral' as const },
    capability,
    resolution: choice.resolution,
    onResolutionChange: (resolution: string) => state.changeChoice({ resolution }),
  };
  return (
    <TemplateWorkspace>
      <PromptFieldsPanel
        apiClient={apiClient}
        loggedIn={Boolean(session.access_token)}
        page={page}
        businessMode={businessMode}
        imageModel={choice.model}
        videoModel={videoModel}
        runtime={state.runtime}
        outputDir={state.outputDir}
        onOutputDirChange={state.setOutputDir}
        onChange={state.formChanged}
        onSubmit={state.runGenerationTask}
        gpt25Status={state.isV2 ? gpt25Status : undefined}
        before={
          <section className={styles.panel} aria-label="素材上传">
            <h2>素材上传</h2>
            <RuleBox page={page} />
            <MaterialUploadPanel
              page={page}
              uploads={state.materials}
              onFilesChange={(role, files) => state.changeMaterials({ [role]: files })}
            />
          </section>
        }
        after={
          page !== 'buyer_show' && (
            <section className={styles.panel} aria-label="模型与模板">
              <h2>模型与模板</h2>
              <ImageModelSelector
                page={page}
                value={choice.model}
                onChange={state.changeModel}
                gpt25Capability={capability}
              />
              <VideoModelSelector page={page} value={videoModel} onChange={state.setVideoModel} />
              <TemplateSelectorPanel page={page} businessMode={businessMode} apiClient={apiClient} />
            </section>
          )
        }
      />
    </TemplateWorkspace>
  );
}
