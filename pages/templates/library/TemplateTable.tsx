import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { localDateTimeText } from '../../../contracts/values/stamps';
import { Button } from '../../ui/Button';
import { ConfirmDialog } from '../../ui/ConfirmDialog';
import { FeedbackButton } from '../../ui/FeedbackButton';
import { useGrowingList } from '../../ui/useGrowingList';
import { rememberTemplateSelection } from '../store/rememberTemplateSelection';
import type { SavedTemplate } from '../store/SavedTemplate';
import { deleteSavedTemplate, type TemplateClient } from '../store/templateChanges';
import { templatePromptDetails } from '../store/templatePayload';
import { TemplateEditDialog } from './TemplateEditDialog';
import { TemplatePromptPreview } from './TemplatePromptPreview';
import styles from './TemplateTable.module.css';

interface TemplateTableProps {
  templates: readonly SavedTemplate[];
  apiClient: TemplateClient;
}

export function TemplateTable({ templates, apiClient }: TemplateTableProps) {
  const { shown, end } = useGrowingList(templates);
  const [editing, setEditing] = useState<SavedTemplate>();
  const [question, setQuestion] = useState<{ name: string; answer: (confirmed: boolean) => void }>();
  const remove = async (template: SavedTemplate) => {
    const confirmed = await new Promise<boolean>((answer) => setQuestion({ name: template.name, answer }));
    setQuestion(undefined);
    return confirmed ? deleteSavedTemplate(apiClient, template) : '已取消';
  };

  return (
    <div className={styles.frame}>
      <table className={styles.table}>
        <thead>
          <tr>
            <th scope="col">模板名称</th>
            <th scope="col">内容</th>
            <th scope="col">保存时间</th>
            <th scope="col">操作</th>
          </tr>
        </thead>
        {shown.map((template) => (
          <TemplateRow
            key={template.clientTemplateId}
            template={template}
            onEdit={() => setEditing(template)}
            onDelete={() => remove(template)}
          />
        ))}
      </table>
      {end}
      {editing && (
        <TemplateEditDialog template={editing} apiClient={apiClient} onClose={() => setEditing(undefined)} />
      )}
      {question && (
        <ConfirmDialog
          title="确定删除这个模板吗？"
          description={`“${question.name}”会从本机和云端删除，无法恢复。`}
          confirmLabel="确认删除"
          danger
          onConfirm={() => question.answer(true)}
          onCancel={() => question.answer(false)}
        />
      )}
    </div>
  );
}

function TemplateRow({
  template,
  onEdit,
  onDelete,
}: {
  template: SavedTemplate;
  onEdit: () => void;
  onDelete: () => unknown;
}) {
  const [open, setOpen] = useState(false);
  return (
    <tbody className={open ? styles.open : undefined}>
      <tr>
        <td>
          <p className={styles.name} title={template.name}>
            {template.name}
          </p>
          <button
            type="button"
            className={styles.fold}
            aria-description={template.name}
            aria-expanded={open}
            onClick={() => setOpen(!open)}
          >
            <ChevronRight aria-hidden />
            查看模板内容与适用工作区
          </button>
        </td>
        <td>{templatePromptDetails(template).length} 个提示词</td>
        <td>{localDateTimeText(template.createdAt)}</td>
        <td>
          <div className={styles.actions}>
            <FeedbackButton
              look="quiet"
              size="small"
              className={styles.read}
              aria-description={template.name}
              action={() => rememberTemplateSelection(template)}
            >
              读取
            </FeedbackButton>
            <Button look="quiet" size="small" aria-label={`编辑 ${template.name}`} onClick={onEdit}>
              编辑
            </Button>
            <FeedbackButton
              look="quiet"
              size="small"
              danger
              aria-description={template.name}
              feedback="已删除"
              action={onDelete}
            >
              删除
            </FeedbackButton>
          </div>
        </td>
      </tr>
      {open && (
        <tr>
          <td colSpan={4} className={styles.details}>
            <p className={styles.workspace}>适用：{template.workspace}</p>
            <TemplatePromptPreview template={template} />
          </td>
        </tr>
      )}
    </tbody>
  );
}
