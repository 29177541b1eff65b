import { isOrdinaryImageModel } from '../../../contracts/values/imageModels';
import { asArray } from '../../../contracts/values/records';
import { PromptComposer } from '../../forms/PromptComposer';
import { cardState } from '../../tasks/cards/cardState';
import { PendingRequestsLine } from '../../tasks/cards/PendingRequestsLine';
import { isUnsent, type PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { isAt } from '../../tasks/records/requestStage';
import { ComposerPage } from '../../ui/ComposerPage';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { StatusLine } from '../../ui/StatusLine';
import { ImageResults } from './ImageResults';
import { countOptions, formatOptions } from './imageChoices';
import { withModel } from './imageForm';
import { SaveLocation } from './SaveLocation';
import { type ImageGenerationOptions, useImageGeneration } from './useImageGeneration';

/** The form need not show the reference pictures of a request from before a restart. */
function contentsOf({ regenerateRequest: { payload } }: PendingImageRequest): string {
  const references = asArray(payload.image_refs).length;
  const size = [payload.resolution, payload.aspect_ratio, payload.aspectRatio];
  return [...size, ...(references > 0 ? [`参考图 ${references} 张`] : [])].join(' · ');
}

/** Pictures from a description, with reference pictures in it. */
export function ImageGenerationPage({ title, ...options }: ImageGenerationOptions & { title: string }) {
  const page = useImageGeneration(options);
  const { form, changeForm, choices, price, selected, isSending, answer } = page;
  const pending = isSending ? page.pending.filter((request) => !isUnsent(request)) : page.pending;
  const waiting = isSending ? undefined : page.waiting;
  const note = choices.obstacle || (waiting && `生成档位：${contentsOf(waiting)}`);
  return (
    <ComposerPage
      label="图片生成设置"
      composer={
        <PromptComposer
          {...form}
          {...choices}
          workspaceAppearance
          imageReorderable
          formatOptions={formatOptions}
          countOptions={countOptions}
          promptValue={form.prompt}
          onPromptChange={page.changePrompt}
          onModelChange={(model) => isOrdinaryImageModel(model) && changeForm(withModel(form, model))}
          onRatioChange={(ratio) => changeForm({ ...form, ratio })}
          onResolutionChange={(resolution) => changeForm({ ...form, resolution })}
          onCountChange={(count) => changeForm({ ...form, count })}
          onImagesChange={page.imagesChanged}
          price={price}
          missing={page.missing}
          message={answer}
          submitLabel={waiting ? '继续生成' : '立即生成图片'}
          loading={isSending}
          submitDisabled={Boolean(choices.error || choices.obstacle)}
          onSubmit={page.generate}
          onContinuePreparedRequest={page.continueWaiting}
          extraParameterSlot={note && <StatusLine message={note} tone="neutral" />}
          toolbarActionSlot={
            <SaveLocation
              folder={page.folder}
              onChoose={page.chooseFolder}
              canSave={Boolean(selected?.resultImages?.length)}
              isSaving={page.isSaving || (selected !== undefined && isAt(selected, 'saving'))}
              onSave={page.saveSelected}
              onOpen={selected && cardState(selected).step === 'done' ? page.openFolder : undefined}
              isElsewhere={selected?.outputDir !== page.folder}
            />
          }
          footerSlot={
            <>
              {page.note && <StatusLine quiet message={page.note} tone="neutral" />}
              <PendingRequestsLine pending={pending} onCancel={page.cancelUnsent} suffix="，结果会自动更新" />
            </>
          }
        />
      }
    >
      <HiddenHeading>{title}</HiddenHeading>
      <ImageResults
        businessMode={options.businessMode}
        selected={selected}
        onRestore={page.restore}
        onRegenerate={page.regenerate}
      />
    </ComposerPage>
  );
}
