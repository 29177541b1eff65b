/*
 * Shows a node's icon, title and failure mark, and lets the title be edited in place. Saving hangs
 * on the blur event alone: Enter and Escape both move the focus to the enclosing `article`, and
 * the field's blur then calls `commit`. The field is uncontrolled, so its text lives in the
 * element until that moment.
 */
import { type KeyboardEvent, useState } from 'react';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { safeUserMessage } from '../../../contracts/errors/safeUserMessage';
import { useSelector } from '../../base/useSelector';
import { classNames } from '../../ui/classNames';
import { StatusChip } from '../../ui/StatusChip';
import { Tooltip } from '../../ui/Tooltip';
import floating from '../editor/floating.module.css';
import { useEditor } from '../editor/useEditor';
import { focusAndSelect } from './boardElements';
import styles from './NodeTitle.module.css';
import { nodeKindIcon } from './nodeKindIcon';

interface NodeTitleProps {
  node: CanvasNode;
  selected: boolean;
}

/** The row above a card. A double click, or Enter, turns the title into a field. */
export function NodeTitle({ node, selected }: NodeTitleProps) {
  const { drafts, texts } = useEditor();
  const [editing, setEditing] = useState(false);
  // A draft title, where there is one, is shown in place of the node's own.
  const title = useSelector(drafts, (all) => all[node.id]?.title) ?? node.title;
  const Icon = nodeKindIcon(node);

  const commit = (text: string) => {
    setEditing(false);
    // Blank or unchanged text closes the field without saving: "  Shot 1 " is dropped if the title
    // is "Shot 1".
    const next = text.trim();
    if (next && next !== title) void texts.saveTitle(node.id, next);
  };

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // An input method uses both keys itself while it composes.
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    // With the old title back in the field, the blur that follows finds nothing to save.
    if (event.key === 'Escape') event.currentTarget.value = title;
    event.currentTarget.closest('article')?.focus();
  };

  // A click made with the keyboard has a `detail` of 0, which is how Enter on the title opens the
  // field while a single mouse click does not.
  return (
    <div className={classNames(styles.row, selected && styles.selected)}>
      <Icon aria-hidden />
      {editing ? (
        <input
          ref={focusAndSelect}
          className={classNames(floating.field, styles.field)}
          aria-label="节点名称"
          defaultValue={title}
          onKeyDown={onKeyDown}
          onBlur={(event) => commit(event.currentTarget.value)}
        />
      ) : (
        <button
          type="button"
          className={styles.title}
          title={title}
          aria-label={`重命名：${title}`}
          onDoubleClick={() => setEditing(true)}
          onClick={(event) => event.detail === 0 && setEditing(true)}
        >
          {title}
        </button>
      )}
      {node.status === 'failed' && (
        <Tooltip text={safeUserMessage(node.last_run_error, '')}>
          <span className={styles.failure}>
            <StatusChip label="失败" tone="error" />
          </span>
        </Tooltip>
      )}
    </div>
  );
}
