import { type ReactNode, useRef, useState } from 'react';
import { ImageSourcePicker } from '../library/MediaSourcePicker';
import { FileChooser } from '../ui/FileChooser';
import { type Message, noMessage } from '../ui/Tone';
import { useFileDrop } from '../ui/useFileDrop';
import { useHandler } from '../ui/useHandler';
import { usePastedFiles } from '../ui/usePastedFiles';
import {
  type ComposerImageRef,
  MAX_REFERENCE_IMAGES,
  REFERENCE_IMAGE_TYPES,
} from './composer/ComposerImageRef';
import { ComposerParameters, type ComposerParametersProps } from './composer/ComposerParameters';
import { PromptBox } from './composer/PromptBox';
import type { PromptEditorHandle } from './composer/PromptEditor';
import { insertWithSpacing, normalizePromptText } from './composer/promptText';
import { ReferenceCard } from './composer/ReferenceCard';
import { ReferenceStrip } from './composer/ReferenceStrip';
import { RemoveReferenceDialog } from './composer/RemoveReferenceDialog';
import { renumberReferenceTokens, tokenOf } from './composer/referenceTokens';
import { usePromptHistory } from './composer/usePromptHistory';
import { type AssignImageRoles, useReferenceImages } from './composer/useReferenceImages';
import { useSmallReferences } from './composer/useSmallReferences';
import styles from './PromptComposer.module.css';
import { PaidButton, type PaidButtonProps } from './price/PaidButton';
import type { Price } from './price/Price';
import type { Missing } from './useMissingField';

interface PromptComposerProps extends ComposerParametersProps {
  promptValue: string;
  onPromptChange: (prompt: string) => void;
  promptPlaceholder?: string;

  defaultImageRole?: string;
  /** For pages that assign their own roles, which the tiles then show. */
  assignImageRoles?: AssignImageRoles;
  imageReorderable?: boolean;
  /** Called on mount and after every change. */
  onImagesChange?: (images: ComposerImageRef[]) => void;
  uploadLabel?: string;
  uploadNote?: string;
  /** Pictures come first, in a card of their own, and from the library too. */
  workspaceAppearance?: boolean;

  /** A string gives the reason, shown as a tooltip. */
  submitDisabled?: boolean | string;
  /** No picture can be added or deleted, and nothing sent. */
  loading?: boolean;
  /** Why the selection can't be sent. */
  error?: string;
  submitLabel?: string;
  price?: Price;
  /** What the page has to say beside the button. */
  message?: Message;
  offer?: PaidButtonProps['offer'];
  /** What the page still needs besides the prompt. */
  missing?: Missing;
  extraParameterSlot?: ReactNode;
  footerSlot?: ReactNode;
  toolbarActionSlot?: ReactNode;
  /** Called instead of `onSubmit` when a prepared request is waiting. */
  onContinuePreparedRequest?: () => void;
  onSubmit: (images: readonly ComposerImageRef[]) => void;
}

/**
 * The panel for describing a picture: reference pictures, a prompt that refers to them, and the page's parameters.
 * It fills its column; the middle scrolls while price and button stay fixed. The page handles prices, uploads and
 * requests.
 */
export function PromptComposer(props: PromptComposerProps) {
  const { promptValue: prompt, onPromptChange, onContinuePreparedRequest } = props;
  const { loading = false, workspaceAppearance = false } = props;
  const { uploadLabel = '上传参考图', uploadNote = 'JPG / PNG / WEBP' } = props;

  const composer = useRef<HTMLDivElement>(null);
  const editor = useRef<PromptEditorHandle>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const [picking, setPicking] = useState(false);
  const [removing, setRemoving] = useState<ComposerImageRef>();
  const history = usePromptHistory(prompt);
  const { images, notice, dismissNotice, add, remove, move } = useReferenceImages({
    onImagesChange: props.onImagesChange,
    defaultImageRole: props.defaultImageRole ?? 'product',
    assignImageRoles: props.assignImageRoles,
    locked: loading,
    onRelabel: (before, after) => {
      const rename = (text: string) => normalizePromptText(renumberReferenceTokens(text, before, after));
      history.rewrite(rename);
      if (rename(prompt) !== prompt) onPromptChange(rename(prompt));
    },
  });

  const drop = useFileDrop(add, loading);
  usePastedFiles(composer, add);

  const full = images.length >= MAX_REFERENCE_IMAGES;
  const imageCount = `${images.length}/${MAX_REFERENCE_IMAGES}`;
  const insert = useHandler((image: ComposerImageRef) => {
    if (editor.current) editor.current.insertReference(image);
    else onPromptChange(normalizePromptText(insertWithSpacing(prompt, tokenOf(image), prompt.length)));
  });
  const askToRemove = useHandler((image: ComposerImageRef) =>
    prompt.includes(tokenOf(image)) ? setRemoving(image) : remove(image),
  );

  const nothing =
    images.length === 0 && prompt.trim() === ''
      ? { text: '请先输入提示词或上传参考图', field: 'prompt' }
      : undefined;
  const message: Message = props.error
    ? { text: props.error, tone: 'error' }
    : notice
      ? { text: notice, tone: 'warning' }
      : (props.message ?? noMessage);

  return (
    <div ref={composer} className={styles.composer} {...drop.target}>
      <div className={styles.middle}>
        <ReferenceCard
          title={workspaceAppearance ? '参考图片' : '参考图'}
          count={imageCount}
          over={drop.over}
        >
          <ReferenceStrip
            images={images}
            emptyText={workspaceAppearance ? '/ 或拖拽至此 / 粘贴' : uploadLabel}
            emptyNote={workspaceAppearance ? undefined : uploadNote}
            addText={workspaceAppearance ? '添加' : '上传'}
            addName={workspaceAppearance ? '选择图片来源' : uploadLabel}
            addTooltip={workspaceAppearance ? undefined : uploadLabel}
            addDisabled={full ? '已达上限' : loading}
            captioned={workspaceAppearance || props.assignImageRoles !== undefined}
            reorderable={props.imageReorderable ?? false}
            onAdd={useHandler(() => (workspaceAppearance ? setPicking(true) : chooser.current?.click()))}
            onMove={useHandler(move)}
            onInsert={insert}
            onDelete={loading ? undefined : askToRemove}
          />
        </ReferenceCard>
        <PromptBox
          ref={editor}
          title={workspaceAppearance ? '画面描述' : '提示词'}
          text={{
            placeholder:
              props.promptPlaceholder ?? '请输入你想生成的图片内容，支持中文描述，也可以引用上方参考图片。',
            prompt,
            onPromptChange,
            history,
            references: useSmallReferences(images),
          }}
          imageCount={`${imageCount} 参考图`}
        />
        <ComposerParameters {...props} />
        {props.extraParameterSlot}
        {props.toolbarActionSlot ?? props.footerSlot}
      </div>
      <div className={styles.foot}>
        <PaidButton
          label={props.submitLabel ?? '立即生成'}
          price={props.price}
          message={message}
          offer={props.offer}
          missing={onContinuePreparedRequest ? undefined : (props.missing ?? nothing)}
          disabled={props.submitDisabled}
          busy={loading}
          busyText={props.submitLabel}
          onPress={() => {
            // It would hide the page's answer.
            dismissNotice();
            if (onContinuePreparedRequest) onContinuePreparedRequest();
            else props.onSubmit(images);
          }}
        >
          {props.toolbarActionSlot && props.footerSlot}
        </PaidButton>
      </div>

      <FileChooser
        ref={chooser}
        multiple
        accept={['.jpg', '.jpeg', '.png', '.webp', ...REFERENCE_IMAGE_TYPES].join(',')}
        onFiles={add}
      />
      {picking && (
        <ImageSourcePicker
          acceptedTypes={REFERENCE_IMAGE_TYPES}
          maxSelections={MAX_REFERENCE_IMAGES - images.length}
          onFiles={add}
          onComputer={() => chooser.current?.click()}
          onClose={() => setPicking(false)}
        />
      )}
      {removing && (
        <RemoveReferenceDialog
          label={removing.label}
          onConfirm={() => remove(removing)}
          onClose={() => setRemoving(undefined)}
        />
      )}
    </div>
  );
}
