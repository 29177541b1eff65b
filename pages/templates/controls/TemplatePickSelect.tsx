import { useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { clearTemplateLocksForCurrentForm } from '../../forms/templateLocks';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { StatusLine } from '../../ui/StatusLine';
import { useTemplateLock } from '../lock/useTemplateLock';
import { templatesForPage } from '../store/templateStore';
import { useSavedTemplates } from '../store/useSavedTemplates';
import {
  announceTemplateApplied,
  applySavedTemplateToCurrentDraft,
} from './applySavedTemplateToCurrentDraft';
import styles from './TemplateSelectorPanel.module.css';
import { useTemplateWorkspace } from './TemplateWorkspace';

interface TemplatePickSelectProps {
  page: PageKey;
  businessMode: BusinessMode;
}

/** Choosing a template applies it at once. */
export function TemplatePickSelect({ page, businessMode }: TemplatePickSelectProps) {
  const workspace = useTemplateWorkspace();
  const locked = useTemplateLock() === 'locked';
  const saved = useSavedTemplates();
  const templates = locked ? [] : templatesForPage(page, businessMode, saved);
  const [selectedId, setSelectedId] = useState('');
  const find = (wanted: string) =>
    templates.find(({ id, clientTemplateId }) => [id, clientTemplateId].includes(wanted));
  const selected = find(selectedId);

  const choose = (id: string) => {
    const template = find(id);
    setSelectedId(id);
    if (template) applySavedTemplateToCurrentDraft(page, businessMode, template, workspace);
    else {
      clearTemplateLocksForCurrentForm(page, businessMode);
      announceTemplateApplied(page, businessMode);
    }
  };

  const noTemplate = templates.length > 0 ? '不使用模板' : '暂无可用模板';
  return (
    <div>
      <LabeledSelectField
        label="读取模板"
        value={selected?.id ?? ''}
        disabled={locked && '请先在模板库解锁'}
        options={[
          { value: '', label: locked ? '模板库已锁定' : noTemplate },
          ...templates.map(({ id, name }) => ({ value: id, label: name })),
        ]}
        onChange={choose}
      />
      <StatusLine
        message={selected ? `已读取：${selected.name}` : ''}
        tone="success"
        className={styles.read}
      />
    </div>
  );
}
