import { useState } from 'react';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import type { Message } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';
import { TemplateFormDialog } from '../controls/TemplateFormDialog';
import type { SavedTemplate } from '../store/SavedTemplate';
import { type TemplateClient, updateSavedTemplate } from '../store/templateChanges';
import { editableTemplateCombinedPrompt, editableTemplateNotes } from '../store/templatePayload';
import styles from './TemplateEditDialog.module.css';

interface TemplateEditDialogProps {
  template: SavedTemplate;
  apiClient: TemplateClient;
  onClose: () => void;
}

export function TemplateEditDialog({ template, apiClient, onClose }: TemplateEditDialogProps) {
  const [name, setName] = useState(template.name);
  const [notes, setNotes] = useState(() => editableTemplateNotes(template.payload));
  const [combined, setCombined] = useState(() => editableTemplateCombinedPrompt(template.payload));
  const [saved, setSaved] = useState(template);
  const isStillShown = useHandler(
    (...texts: unknown[]) => texts[0] === name && texts[1] === notes && texts[2] === combined,
  );
  const save = async (): Promise<Message> => {
    const { template: next, synced } = await updateSavedTemplate(apiClient, saved, name, notes, combined);
    setSaved(next);
    if (!synced) return { text: '修改只保存在本机，未能同步到云端', tone: 'warning' };
    return isStillShown(name, notes, combined)
      ? { text: '模板已保存', tone: 'success' }
      : { text: '模板已保存；之后写的内容请再次保存', tone: 'neutral' };
  };

  return (
    <TemplateFormDialog
      title="编辑模板"
      description="可编辑模板名称、综合提示词和四个提示词区域，保存后按当前模板内容提交。"
      width={680}
      submitLabel="保存修改"
      closeAfterMs={500}
      onSubmit={save}
      onClose={onClose}
    >
      <LabeledInputField label="模板名称" value={name} onChange={setName} />
      {template.group === 'main' && (
        <LabeledTextareaField
          label="综合提示词"
          placeholder="填写当前主图模板的综合提示词"
          rows={2}
          value={combined}
          onChange={setCombined}
        />
      )}
      <div className={styles.notes}>
        {[1, 2, 3, 4].map((number, index) => (
          <LabeledTextareaField
            key={number}
            label={`提示词区域 ${number}`}
            placeholder={`填写第 ${number} 个方案的客户补充要求`}
            rows={3}
            value={notes[index]}
            onChange={(text) => setNotes(notes.with(index, text))}
          />
        ))}
      </div>
      {template.protectedTemplate && (
        <p className={styles.protection}>
          当前模板设置了保护标记；仍可编辑客户侧提示词区域，最终以服务端权限校验为准。
        </p>
      )}
    </TemplateFormDialog>
  );
}
