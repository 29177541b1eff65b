import { useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { Button } from '../../ui/Button';
import { LabeledInputField } from '../../ui/LabeledInputField';
import type { Message } from '../../ui/Tone';
import type { TemplateClient } from '../store/templateChanges';
import { saveCurrentAsTemplate } from './saveCurrentAsTemplate';
import { TemplateFormDialog } from './TemplateFormDialog';
import { useTemplateWorkspace } from './TemplateWorkspace';

export interface TemplateSaveButtonProps {
  page: PageKey;
  businessMode: BusinessMode;
  apiClient: TemplateClient;
}

export function TemplateSaveButton({ page, businessMode, apiClient }: TemplateSaveButtonProps) {
  const workspace = useTemplateWorkspace();
  const [open, setOpen] = useState(false);
  const [name, setName] = useState('');
  const save = async (): Promise<Message> => {
    const text = await saveCurrentAsTemplate(apiClient, page, businessMode, name, workspace);
    setName('');
    return { text, tone: 'success' };
  };
  return (
    <>
      <Button wide onClick={() => setOpen(true)}>
        保存模板
      </Button>
      {open && (
        <TemplateFormDialog
          title="保存模板"
          description="请输入模板名称，保存后可在模板库中读取或删除。"
          submitLabel="确认保存"
          closeAfterMs={700}
          onSubmit={save}
          onClose={() => setOpen(false)}
        >
          <LabeledInputField label="名称" placeholder="模板名称" value={name} onChange={setName} />
        </TemplateFormDialog>
      )}
    </>
  );
}
