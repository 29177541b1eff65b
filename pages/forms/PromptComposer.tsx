import { type ReactNode, useRef, useState } from 'react';
import { ImageSourcePicker } from '../library/MediaSourcePicker';
import { ConfirmDialog } from '../ui/ConfirmDialog';
import { FileChooser } from '../ui/FileChooser';
import { type Message, noMessage } from '../ui/Tone';
import { useFileDrop } from '../ui/useFileDrop';
import { useHandler } from '../ui/useHandler';
import {
  type ComposerImageRef,
  DEFAULT_REFERENCE_IMAGE_TYPES,
  MAX_REFERENCE_IMAGES,
} from './composer/ComposerImageRef';
import { ComposerParameters, type ComposerParametersProps } from './composer/ComposerParameters';
import { PromptBox } from './composer/PromptBox';
import type { PromptEditorHandle } from './composer/PromptEditor';
import { insertWithSpacing, normalizePromptText } from './composer/promptText';
import { ReferenceCard } from './composer/ReferenceCard';
import { ReferenceStrip } from './composer/ReferenceStrip';
import { renumberReferenceTokens, tokenOf } from './composer/referenceTokens';
import { usePastedFiles } from './composer/usePastedFiles';
import { usePrompt } from './composer/usePrompt';
import { type AssignImageRoles, useReferenceImages } from './composer/useReferenceImages';
import styles from './PromptComposer.module.css';
import { PaidButton } from './price/PaidButton';
import type { Price } from './price/Price';
import type { Missing } from './useMissingField';

export interface ComposerSubmitPayload {
  prompt: string;
  prompt_text: string;
  /** The composer's own pictures, without their files. */
  image_refs: Omit<ComposerImageRef, 'file'>[];
  model: string;
  ratio: string;
  resolution: string;
  format: string;
  count: number;
  params: { ratio: string; resolution: string; format: string; count: number };
}

interface PromptComposerProps extends ComposerParametersProps {
  /** With it the page owns the prompt; without it the composer does. */
  promptValue?: string;
  onPromptChange?: (prompt: string) => void;
  promptReadOnly?: boolean;
  /** Replaces the prompt and its editor. */
  promptSlot?: ReactNode;
  compactPrompt?: boolean;
  promptPlaceholder?: string;
  /** The page has a prompt elsewhere, so an empty one can be sent. */
  hasExternalPrompt?: boolean;
  /** Names the large editor on the canvas. */
  title?: string;

  showImageUpload?: boolean;
  /** Counts the composer's pictures and the page's together. */
  maxImages?: number;
  /** Types of files, such as "image/png". */
  acceptedImageTypes?: readonly string[];
  defaultImageRole?: string;
  /** For pages that assign their own roles, which the tiles then show. */
  assignImageRoles?: AssignImageRoles;
  imageReorderable?: boolean;
  /** With it the page owns the pictures and releases their addresses; without it the composer does. */
  imagesValue?: readonly ComposerImageRef[];
  onImagesChange?: (images: ComposerImageRef[]) => void;
  /** Pictures of the page that the prompt can name, and that can't be changed here. */
  externalImageRefs?: readonly Partial<ComposerImageRef>[];
  hasExternalImages?: boolean;
  uploadLabel?: string;
  uploadNote?: string;
  /** The pictures have a card of their own, and come from the computer or from the library. */
  uploadFirst?: boolean;
  uploadCardTitle?: string;
  /** "vx-image-source-v6": several pictures at once from the library. */
  sourcePickerClassName?: string;
  showPromptImageCount?: boolean;
  workspaceAppearance?: boolean;

  /** Nothing can be added, deleted, typed or sent. */
  disabled?: boolean;
  /** A string gives the reason, shown as a tooltip. */
  submitDisabled?: boolean | string;
  loading?: boolean;
  /** Why the selection can't be sent. */
  error?: string;
  submitLabel?: string;
  price?: Price;
  /** What the page has to say beside the button. */
  message?: Message;
  /** What the page still needs besides the prompt. */
  missing?: Missing;
  beforeConfigurationSlot?: ReactNode;
  extraParameterSlot?: ReactNode;
  footerSlot?: ReactNode;
  toolbarActionSlot?: ReactNode;
  expansionVariant?: 'default' | 'canvas';
  /** Called instead of `onSubmit` when a prepared request is waiting. */
  onContinuePreparedRequest?: () => void;
  onSubmit: (payload: ComposerSubmitPayload, images: readonly ComposerImageRef[]) => void;
}

const NO_IMAGES: readonly Partial<ComposerImageRef>[] = [];

/**
 * The panel for describing a picture: reference pictures, a prompt that refers to them, and the page's parameters.
 * It fills its column; the middle scrolls while price and button stay fixed. The page handles prices, uploads and
 * requests.
 */
export function PromptComposer(props: PromptComposerProps) {
  const { promptReadOnly = false, maxImages = MAX_REFERENCE_IMAGES, acceptedImageTypes } = props;
  const { disabled = false, loading = false, showImageUpload = true, uploadFirst = false } = props;
  const { workspaceAppearance = false, uploadLabel = '上传参考图', uploadNote = 'JPG / PNG / WEBP' } = props;
  const { onContinuePreparedRequest } = props;

  const composer = useRef<HTMLDivElement>(null);
  const editor = useRef<PromptEditorHandle>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const [picking, setPicking] = useState(false);
  const [removing, setRemoving] = useState<ComposerImageRef>();
  const { prompt, setPrompt, history } = usePrompt(props.promptValue, props.onPromptChange);
  const locked = disabled || loading;
  const { images, references, notice, add, remove, move } = useReferenceImages({
    imagesValue: props.imagesValue,
    onImagesChange: props.onImagesChange,
    externalImageRefs: props.externalImageRefs ?? NO_IMAGES,
    maxImages,
    acceptedImageTypes,
    defaultImageRole: props.defaultImageRole ?? 'product',
    assignImageRoles: props.assignImageRoles,
    locked: locked || !showImageUpload,
    onRelabel: (before, after) => {
      const rename = (text: string) => normalizePromptText(renumberReferenceTokens(text, before, after));
      history.rewrite(rename);
      if (rename(prompt) !== prompt) setPrompt(rename(prompt));
    },
  });

  const drop = useFileDrop(add, locked);
  usePastedFiles(composer, add);

  const full = references.length >= maxImages;
  const imageCount = `${references.length}/${maxImages}`;
  const insert = useHandler((image: ComposerImageRef) => {
    if (editor.current) editor.current.insertReference(image);
    else setPrompt(normalizePromptText(insertWithSpacing(prompt, tokenOf(image), prompt.length)));
  });
  const askToRemove = useHandler((image: ComposerImageRef) =>
    prompt.includes(tokenOf(image)) ? setRemoving(image) : remove(image),
  );
  const strip = (
    <ReferenceStrip
      images={images}
      emptyText={uploadFirst ? '/ 或拖拽至此 / 粘贴' : uploadLabel}
      emptyNote={uploadFirst ? undefined : uploadNote}
      addText={workspaceAppearance ? '添加' : '上传'}
      addName={uploadFirst ? '选择图片来源' : uploadLabel}
      addTooltip={uploadFirst ? undefined : uploadLabel}
      addDisabled={full ? '已达上限' : locked}
      captioned={workspaceAppearance || props.assignImageRoles !== undefined}
      reorderable={props.imageReorderable ?? false}
      onAdd={useHandler(() => (uploadFirst ? setPicking(true) : chooser.current?.click()))}
      onMove={useHandler(move)}
      onInsert={promptReadOnly ? undefined : insert}
      onDelete={locked ? undefined : askToRemove}
    />
  );
  const card = (title: string, note?: string) => (
    <ReferenceCard title={title} count={imageCount} note={note} over={drop.over}>
      {strip}
    </ReferenceCard>
  );

  const tooMany = references.length > maxImages && `最多上传 ${maxImages} 张参考图。`;
  const nothing =
    !props.hasExternalPrompt && !props.hasExternalImages && references.length === 0 && prompt.trim() === ''
      ? { text: '请先输入提示词或上传参考图', field: 'prompt' }
      : undefined;
  const message: Message = props.error
    ? { text: props.error, tone: 'error' }
    : notice
      ? { text: notice, tone: 'warning' }
      : (props.message ?? noMessage);
  const submit = () => {
    if (onContinuePreparedRequest) return onContinuePreparedRequest();
    const { model, ratio, resolution, format, count } = props;
    const params = { ratio, resolution, format, count };
    const image_refs = images.map(({ file: _, ...image }) => image);
    props.onSubmit({ prompt, prompt_text: prompt, image_refs, model, ...params, params }, images);
  };

  return (
    <div ref={composer} className={styles.composer} {...(showImageUpload && drop.target)}>
      <div className={styles.middle}>
        {showImageUpload &&
          uploadFirst &&
          card(props.uploadCardTitle ?? '上传图片', workspaceAppearance ? undefined : uploadNote)}
        {props.beforeConfigurationSlot}
        {props.promptSlot ?? (
          <>
            {showImageUpload && !uploadFirst && card('参考图')}
            <PromptBox
              ref={editor}
              title={workspaceAppearance ? '画面描述' : '提示词'}
              text={{
                placeholder:
                  props.promptPlaceholder ??
                  '请输入你想生成的图片内容，支持中文描述，也可以引用上方参考图片。',
                prompt,
                onPromptChange: setPrompt,
                history,
                references,
                readOnly: promptReadOnly || disabled,
              }}
              imageCount={
                showImageUpload && (props.showPromptImageCount ?? true) ? `${imageCount} 参考图` : undefined
              }
              compact={props.compactPrompt ?? false}
              expansion={{
                variant: props.expansionVariant ?? 'default',
                title: props.title ?? '多模态生图',
                extraSlot: props.extraParameterSlot,
              }}
            />
          </>
        )}
        <ComposerParameters {...props} stepper={workspaceAppearance} />
        {props.extraParameterSlot}
        {props.toolbarActionSlot ?? props.footerSlot}
      </div>
      <div className={styles.foot}>
        <PaidButton
          label={props.submitLabel ?? '立即生成'}
          price={props.price}
          message={message}
          missing={onContinuePreparedRequest ? undefined : (props.missing ?? nothing)}
          disabled={disabled || props.submitDisabled || (!onContinuePreparedRequest && tooMany)}
          busy={loading}
          busyText={props.submitLabel}
          onPress={submit}
        >
          {props.toolbarActionSlot && props.footerSlot}
        </PaidButton>
      </div>

      <FileChooser
        ref={chooser}
        multiple
        accept={
          acceptedImageTypes?.join(',') ??
          ['.jpg', '.jpeg', '.png', '.webp', ...DEFAULT_REFERENCE_IMAGE_TYPES].join(',')
        }
        onFiles={add}
      />
      {picking && (
        <ImageSourcePicker
          className={props.sourcePickerClassName}
          acceptedTypes={acceptedImageTypes ?? DEFAULT_REFERENCE_IMAGE_TYPES}
          {...(props.sourcePickerClassName === 'vx-image-source-v6' && {
            onFiles: add,
            maxSelections: Math.max(0, maxImages - references.length),
          })}
          onFile={(file) => add([file])}
          onComputer={() => chooser.current?.click()}
          onClose={() => setPicking(false)}
        />
      )}
      {removing && (
        <ConfirmDialog
          title={`删除${removing.label}`}
          description="该参考图已被提示词引用，删除后引用将失效。"
          confirmLabel="确认删除"
          danger
          onConfirm={() => {
            setRemoving(undefined);
            remove(removing);
          }}
          onCancel={() => setRemoving(undefined)}
        />
      )}
    </div>
  );
}
