/*
 * Frames a prompt's editor with its title, image count, length and buttons, and opens the larger
 * editor on demand. Both editors get the same `text` object, so an edit in either goes through
 * `onPromptChange` and comes back to both as the new `prompt`, and undo steps are shared through
 * one history.
 */
import { type RefObject, useState } from 'react';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import styles from './PromptBox.module.css';
import { PromptEditor, type PromptEditorHandle, type PromptText } from './PromptEditor';
import editorStyles from './PromptEditor.module.css';
import { PromptExpansion } from './PromptExpansion';
import { PromptLength } from './PromptLength';

interface PromptBoxProps {
  /**
   * Handed on to the inline editor; the box itself reads the caret through it when the larger
   * editor is opened.
   */
  ref: RefObject<PromptEditorHandle | null>;
  title: string;
  text: PromptText;
  /** Such as "3/9 参考图". */
  imageCount: string;
}

/** A composer's prompt with its length and a button for the larger editor. */
export function PromptBox({ ref, title, text, imageCount }: PromptBoxProps) {
  /** The caret offset when the larger editor was opened. */
  const [expandedAt, setExpandedAt] = useState<number>();
  // `expandedAt` is both the caret and the open state. Offset 0 is a valid caret, so the dialog's
  // condition compares with `undefined`; a plain truth test would keep it shut at the start of the
  // text.
  return (
    <div className={styles.box} data-field="prompt">
      <div className={styles.head}>
        <b>{title}</b>
        {text.references.length > 0 && <span>输入 @ 引用图片</span>}
      </div>
      <div className={classNames(editorStyles.frame, styles.frame)}>
        <PromptEditor {...text} ref={ref} label="生成提示词" className={styles.editor} />
        <div className={styles.tools}>
          <span>{imageCount}</span>
          <span className={styles.space} />
          {text.prompt !== '' && (
            <Button look="quiet" size="small" onClick={() => text.onPromptChange('')}>
              清空
            </Button>
          )}
          <Button look="quiet" size="small" onClick={() => setExpandedAt(ref.current?.caret())}>
            展开
          </Button>
          <PromptLength prompt={text.prompt} />
        </div>
      </div>
      {expandedAt !== undefined && (
        <PromptExpansion text={text} caret={expandedAt} onClose={() => setExpandedAt(undefined)} />
      )}
    </div>
  );
}
