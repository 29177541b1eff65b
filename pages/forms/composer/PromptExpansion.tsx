import { type ReactNode, type SyntheticEvent, useEffect, useRef } from 'react';
import { classNames } from '../../ui/classNames';
import { Dialog } from '../../ui/Dialog';
import { Picture } from '../../ui/Picture';
import { Tooltip } from '../../ui/Tooltip';
import { PromptEditor, type PromptEditorHandle, type PromptText } from './PromptEditor';
import editorStyles from './PromptEditor.module.css';
import styles from './PromptExpansion.module.css';
import { PromptLength } from './PromptLength';

export interface PromptExpansionProps {
  /** The canvas variant also shows the pictures and the page's parameters. */
  variant: 'default' | 'canvas';
  /** What is generated; names the dialog of the canvas. */
  title: string;
  extraSlot: ReactNode;
  text: PromptText;
  caret: number;
  onClose: () => void;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** The prompt in a larger dialog. */
export function PromptExpansion({ variant, title, extraSlot, text, caret, onClose }: PromptExpansionProps) {
  const editor = useRef<PromptEditorHandle>(null);
  const start = useRef(caret);
  useEffect(() => {
    // After the dialog has moved the focus to its first control.
    const frame = requestAnimationFrame(() => editor.current?.focus(start.current));
    return () => cancelAnimationFrame(frame);
  }, []);

  const content = (
    <div className={styles.content}>
      <div className={classNames(editorStyles.frame, styles.frame)}>
        <PromptEditor {...text} ref={editor} label="完整生成提示词" className={styles.editor} />
      </div>
      <PromptLength prompt={text.prompt} />
    </div>
  );
  if (variant === 'default')
    return (
      <Dialog
        title="展开编辑"
        label="展开编辑提示词"
        description="支持换行，输入 @ 可引用参考图片。"
        closeLabel="关闭展开编辑"
        width={496}
        onClose={onClose}
      >
        {content}
      </Dialog>
    );

  return (
    // The dialog lies over the canvas, but inside its component: what happens here would move and zoom the canvas.
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps events in
    <div
      className={styles.shield}
      onKeyDown={stop}
      onWheel={stop}
      onPointerDown={(event) => {
        stop(event);
        if (event.target instanceof Element && !event.target.closest('[role="dialog"]')) onClose();
      }}
    >
      <Dialog title={`${title || '生成'} · 指令编辑`} closeLabel="收起" width={760} onClose={onClose}>
        {text.references.length > 0 && (
          <div className={styles.rail}>
            {text.references.map((image) => (
              <Tooltip key={image.id} text={`引用${image.label}`} side="bottom">
                <button
                  type="button"
                  aria-label={`引用${image.label}`}
                  onClick={() => editor.current?.insertReference(image)}
                >
                  {image.url ? <Picture src={image.url} alt="" /> : image.label}
                </button>
              </Tooltip>
            ))}
          </div>
        )}
        {extraSlot}
        {content}
      </Dialog>
    </div>
  );
}
