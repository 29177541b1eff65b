import { useState } from 'react';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { StatusLine } from '../../ui/StatusLine';
import { cancelTextEdit, saveTextEdit } from '../commands/saveTextEdit';
import type { EditorState } from '../editor/editorState';
import { useEditor } from '../editor/useEditor';
import styles from './ExpandedTextEditor.module.css';

/** Edits the text of a card in a dialog. What is typed stays a draft until it is saved or cancelled. */
export function ExpandedTextEditor() {
  const textEdit = useSelector(useEditor().state, (state) => state.textEdit);
  return textEdit && <TextDialog {...textEdit} />;
}

function TextDialog({ nodeId, storedText, draft }: NonNullable<EditorState['textEdit']>) {
  const editor = useEditor();
  const text = useSelector(editor.drafts, (drafts) => drafts[nodeId]?.text) ?? draft.text ?? storedText;
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const close = () => cancelTextEdit(editor);

  const save = async () => {
    setSaving(true);
    setError(await saveTextEdit(editor, text));
    setSaving(false);
  };

  return (
    <Dialog
      title={editor.document.findNode(nodeId)?.title || '展开编辑'}
      width={720}
      holdsInput
      onClose={close}
      footer={
        <>
          <span className={styles.count}>{[...text].length} 字</span>
          <Button onClick={close}>取消</Button>
          <Button look="strong" busy={saving} busyText="保存中…" onClick={save}>
            保存
          </Button>
        </>
      }
    >
      <LabeledTextareaField
        label="正文"
        rows={16}
        value={text}
        readOnly={saving}
        onChange={(next) => editor.texts.type(nodeId, next)}
      />
      <StatusLine message={error} tone="error" className={styles.error} />
    </Dialog>
  );
}
