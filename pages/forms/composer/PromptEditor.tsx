import {
  type KeyboardEvent,
  type Ref,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { CaretMenu, caretMenuEntryId } from '../../ui/CaretMenu';
import { classNames } from '../../ui/classNames';
import type { ComposerImageRef } from './ComposerImageRef';
import { EditorSurface } from './EditorSurface';
import styles from './PromptEditor.module.css';
import type { PromptHistory } from './PromptHistory';
import { tokenOf } from './referenceTokens';

export interface PromptEditorHandle {
  insertReference: (image: ComposerImageRef) => void;
  /** The caret's place in the text; the end when it is elsewhere. */
  caret: () => number;
  focus: (caret: number) => void;
}

/** What all editors of one prompt share. */
export interface PromptText {
  placeholder: string;
  prompt: string;
  /** Receives every new text; it is within the cap already. */
  onPromptChange: (prompt: string) => void;
  history: PromptHistory;
  references: readonly ComposerImageRef[];
}

interface PromptEditorProps extends PromptText {
  ref: Ref<PromptEditorHandle>;
  /** The accessible name. */
  label: string;
  className?: string;
  /** For tokens that people also type by hand, such as "@图片1": they become chips, and a space ends an inserted one. */
  typedTokens?: boolean;
}

/** The text of a prompt, with its pictures as chips and a menu of them after "@". */
export function PromptEditor({
  ref,
  label,
  placeholder,
  prompt,
  onPromptChange,
  history,
  references,
  className,
  typedTokens = false,
}: PromptEditorProps) {
  const editor = useRef<HTMLDivElement>(null);
  const surface = useRef<EditorSurface>(null);
  const menuId = useId();
  const [mention, setMention] = useState<Range>();
  const [marked, setMarked] = useState(0);
  const changed = useEffectEvent(onPromptChange);
  const mentioned = useEffectEvent((at: Range | undefined) => {
    setMention(references.length > 0 ? at : undefined);
    setMarked(0);
  });

  useLayoutEffect(() => {
    if (!editor.current) return;
    surface.current = new EditorSurface(editor.current, history, {
      changed: (text) => changed(text),
      mentioned: (at) => mentioned(at),
    });
    return surface.current.attach();
  }, [history]);
  useLayoutEffect(() => surface.current?.show(prompt, references), [prompt, references]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new picture can give an old token its chip
  useLayoutEffect(() => {
    if (typedTokens) surface.current?.drawTypedTokens();
  }, [typedTokens, references]);

  const insertReference = (image: ComposerImageRef) =>
    typedTokens
      ? surface.current?.insertText(`${tokenOf(image)} `)
      : surface.current?.insertToken(tokenOf(image));
  useImperativeHandle(ref, () => ({
    insertReference,
    caret: () => surface.current?.caret() ?? 0,
    focus: (caret) => surface.current?.focus(caret),
  }));

  const menu = references.length === 0 ? undefined : mention;
  const choose = (index: number) => {
    const image = references[index];
    if (image) insertReference(image);
  };
  const steer = (event: KeyboardEvent) => {
    if (!menu || event.nativeEvent.isComposing) return;
    const turn = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (turn) setMarked((marked + turn + references.length) % references.length);
    else if (event.key === 'Enter' || event.key === 'Tab') choose(marked);
    else return;
    event.preventDefault();
  };

  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a textarea holds no pictures */}
      <div
        ref={editor}
        role="textbox"
        tabIndex={0}
        aria-label={label}
        aria-multiline
        aria-placeholder={placeholder}
        aria-autocomplete={references.length > 0 ? 'list' : undefined}
        aria-controls={menu && menuId}
        aria-activedescendant={menu && caretMenuEntryId(menuId, marked)}
        data-placeholder={placeholder}
        contentEditable="plaintext-only"
        suppressContentEditableWarning
        spellCheck={false}
        className={classNames(styles.editor, className)}
        onKeyDown={steer}
        onBlur={typedTokens ? () => surface.current?.drawTypedTokens() : undefined}
      />
      {menu && (
        <CaretMenu
          id={menuId}
          title="@ 引用参考图"
          entries={references.map(({ id, label, fileName, url }) => ({
            key: id,
            label,
            detail: fileName,
            picture: url,
            mark: '图',
          }))}
          at={menu}
          marked={marked}
          onMark={setMarked}
          onChoose={choose}
          // A picture inserted from its tile next still replaces the "@".
          onClose={() => setMention(undefined)}
          onEscape={() => surface.current?.forgetMention()}
        />
      )}
    </>
  );
}
