import { useLayoutEffect, useRef, useState } from 'react';
import { StatusChip } from '../../ui/StatusChip';
import { useHandler } from '../../ui/useHandler';
import { keepFromBoard } from '../board/boardElements';
import styles from './NodeTextEditor.module.css';

interface NodeTextEditorProps {
  text: string;
  /** The draft of a save that failed before this field was mounted. */
  unsaved: string | undefined;
  disabled: boolean;
  /** True when the text was saved. */
  onCommit: (text: string) => Promise<boolean>;
}

/** The text of a card, saved when the field is left. A draft stays on screen until the service has accepted it. */
export function NodeTextEditor({ text, unsaved, disabled, onCommit }: NodeTextEditorProps) {
  const [draft, setDraft] = useState(unsaved ?? null);
  const [failed, setFailed] = useState(unsaved !== undefined);
  const dirty = useRef(false);
  const savesInFlight = useRef(0);

  const commit = useHandler(async () => {
    if (!dirty.current || draft === null) return;
    dirty.current = false;
    // While a save is in flight, `text` is about to change and says nothing about what needs saving.
    const unchanged = draft === text && !failed && savesInFlight.current === 0;
    savesInFlight.current++;
    const saved = unchanged || (await onCommit(draft));
    savesInFlight.current--;
    setFailed(!saved);
    if (saved) setDraft((current) => (current === draft && !dirty.current ? null : current));
  });

  // A field that is removed or disabled gets no blur event. A layout effect runs before the document closes.
  // biome-ignore lint/correctness/useExhaustiveDependencies: also commits when `disabled` changes
  useLayoutEffect(() => () => void commit(), [commit, disabled]);

  return (
    <div className={styles.sheet}>
      <textarea
        className={styles.text}
        aria-label="节点正文"
        placeholder="请输入您的指令、提示词或脚本等..."
        spellCheck={false}
        disabled={disabled}
        value={draft ?? text}
        onChange={(event) => {
          dirty.current = true;
          setDraft(event.currentTarget.value);
        }}
        onFocus={() => {
          dirty.current ||= failed;
        }}
        onBlur={commit}
        onPointerDown={keepFromBoard}
        onKeyDown={(event) => {
          if (event.key === 'Escape' && !event.nativeEvent.isComposing)
            event.currentTarget.closest('article')?.focus();
        }}
      />
      {failed && (
        <span className={styles.unsaved}>
          <StatusChip label="未保存" tone="warning" />
        </span>
      )}
    </div>
  );
}
