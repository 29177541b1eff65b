/*
 * Shows a second `PromptEditor` for the same prompt in a dialog and puts the caret where the
 * caller had it. Text and history stay with the caller, so closing has nothing to save.
 */
import { useEffect, useRef } from 'react';
import { classNames } from '../../ui/classNames';
import { Dialog } from '../../ui/Dialog';
import { PromptEditor, type PromptEditorHandle, type PromptText } from './PromptEditor';
import editorStyles from './PromptEditor.module.css';
import styles from './PromptExpansion.module.css';
import { PromptLength } from './PromptLength';

interface PromptExpansionProps {
  text: PromptText;
  /**
   * A text offset, read at mount only; later values are ignored because `useRef` keeps its first
   * one.
   */
  caret: number;
  onClose: () => void;
}

/** The prompt in a larger dialog. */
export function PromptExpansion({ text, caret, onClose }: PromptExpansionProps) {
  const editor = useRef<PromptEditorHandle>(null);
  const start = useRef(caret);
  useEffect(() => {
    // After the dialog has moved the focus to its first control.
    const frame = requestAnimationFrame(() => editor.current?.focus(start.current));
    // If the dialog closes before the frame runs, the pending focus call is dropped.
    return () => cancelAnimationFrame(frame);
  }, []);

  return (
    <Dialog
      title="展开编辑"
      label="展开编辑提示词"
      description="支持换行，输入 @ 可引用参考图片。"
      closeLabel="关闭展开编辑"
      width={496}
      onClose={onClose}
    >
      <div className={styles.content}>
        <div className={classNames(editorStyles.frame, styles.frame)}>
          <PromptEditor {...text} ref={editor} label="完整生成提示词" className={styles.editor} />
        </div>
        <PromptLength prompt={text.prompt} />
      </div>
    </Dialog>
  );
}
