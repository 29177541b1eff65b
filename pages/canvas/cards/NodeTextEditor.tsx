import { useLayoutEffect, useState } from 'react';
import { useSelector } from '../../base/useSelector';
import { StatusChip } from '../../ui/StatusChip';
import { useHandler } from '../../ui/useHandler';
import { useEditor } from '../editor/useEditor';
import { keepFromBoard } from './boardElements';
import styles from './NodeTextEditor.module.css';

interface NodeTextEditorProps {
  nodeId: string;
  /** As the service has it. */
  text: string;
}

/** The text of a card, saved when the field is left. */
export function NodeTextEditor({ nodeId, text }: NodeTextEditorProps) {
  const { drafts, texts } = useEditor();
  const draft = useSelector(drafts, (all) => all[nodeId]?.text);
  const [failed, setFailed] = useState(draft !== undefined);
  const commit = useHandler(async () => setFailed(!(await texts.saveDraft(nodeId))));

  // A field that is removed gets no blur event. A layout effect runs before the document closes.
  useLayoutEffect(() => () => void commit(), [commit]);

  return (
    <div className={styles.sheet}>
      <textarea
        className={styles.text}
        aria-label="节点正文"
        placeholder="请输入您的指令、提示词或脚本等..."
        spellCheck={false}
        value={draft ?? text}
        onChange={(event) => texts.type(nodeId, event.currentTarget.value)}
        onBlur={commit}
        onPointerDown={keepFromBoard}
        onKeyDown={(event) => {
          if (event.key === 'Escape' && !event.nativeEvent.isComposing)
            event.currentTarget.closest('article')?.focus();
        }}
      />
      {failed && draft !== undefined && (
        <span className={styles.unsaved}>
          <StatusChip label="未保存" tone="warning" />
        </span>
      )}
    </div>
  );
}
