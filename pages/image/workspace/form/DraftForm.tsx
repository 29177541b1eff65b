import { type ComponentProps, type ReactNode, type SubmitEvent, useEffect, useId, useState } from 'react';
import type { BusinessMode } from '../../../../contracts/values/businessMode';
import type { PageKey } from '../../../../contracts/values/pages';
import { DraftBoundInput, DraftBoundTextarea } from '../../../forms/DraftBoundField';
import {
  type FieldTexts,
  type FormValues,
  formValues,
  loadFormDraft,
  saveFormDraft,
  saveFormDraftFromElement,
} from '../../../forms/formDrafts';
import { OutputDirectoryField } from '../../../forms/OutputDirectoryField';
import { mergeTemplateDraftValues } from '../../../forms/templateLocks';
import { templateAppliedEventName } from '../../../templates/controls/applySavedTemplateToCurrentDraft';
import { normalizeTemplatePayloadForForm } from '../../../templates/store/templateFieldAliases';
import { FixedSetting } from '../../../ui/FixedSetting';
import { LabeledSelectField } from '../../../ui/LabeledSelectField';
import styles from './DraftForm.module.css';
import type { FormField } from './FormField';

interface Place {
  page: PageKey;
  businessMode: BusinessMode;
}

export interface DraftFormProps extends Place {
  outputDir: string;
  onOutputDirChange: ComponentProps<typeof OutputDirectoryField>['onValueChange'];
  onChange?: () => void;
  onSubmit: (values: FormValues) => void;
  /** Panels that scroll with the form without being part of it. */
  before?: ReactNode;
  after?: ReactNode;
}

/** The draft as the form's lists show it. It is read again when a template has been applied to this page. */
function useDraftParams({ page, businessMode }: Place) {
  const [params, setParams] = useState(() => loadFormDraft(page, businessMode).params);
  useEffect(() => {
    const reload = () => setParams(loadFormDraft(page, businessMode).params);
    const onApplied = (event: Event) => {
      const applied = { page, businessMode, ...(event as CustomEvent<Partial<Place>>).detail };
      if (applied.page === page && applied.businessMode === businessMode) reload();
    };
    reload();
    addEventListener(templateAppliedEventName, onApplied);
    return () => removeEventListener(templateAppliedEventName, onApplied);
  }, [page, businessMode]);
  return [params, (name: string, value: string) => setParams((now) => ({ ...now, [name]: value }))] as const;
}

/** A column with a form whose values live in the page's draft. The middle scrolls; the foot holds the button. */
export function DraftForm(
  props: DraftFormProps & {
    fieldsFor: (draft: FieldTexts) => FormField[];
    footFor: (formId: string, fields: FormField[]) => ReactNode;
  },
) {
  const { page, businessMode } = props;
  const formId = useId();
  const [draft, choose] = useDraftParams(props);
  const fields = props.fieldsFor(draft);
  const submit = (event: SubmitEvent<HTMLFormElement>) => {
    event.preventDefault();
    const shown = formValues(event.currentTarget);
    const values = mergeTemplateDraftValues(page, businessMode, shown, normalizeTemplatePayloadForForm);
    saveFormDraft(page, businessMode, values.params, values.locked);
    props.onSubmit(values);
  };
  return (
    <>
      <div className={styles.middle}>
        {props.before}
        <form
          id={formId}
          className={styles.form}
          aria-label="提示词与生成要求"
          onSubmit={submit}
          onChange={({ currentTarget }) => {
            saveFormDraftFromElement(page, businessMode, currentTarget);
            props.onChange?.();
          }}
        >
          <h2>提示词与生成要求</h2>
          {fields.map((field) => (
            <Field
              key={field.label}
              field={field}
              page={page}
              businessMode={businessMode}
              onChoose={choose}
            />
          ))}
          <OutputDirectoryField
            page={page}
            businessMode={businessMode}
            value={props.outputDir}
            onValueChange={props.onOutputDirChange}
          />
        </form>
        {props.after}
      </div>
      <div className={styles.foot}>{props.footFor(formId, fields)}</div>
    </>
  );
}

function Field({
  field,
  onChoose,
  ...place
}: Place & { field: FormField; onChoose: (name: string, value: string) => void }) {
  if (field.kind === 'note') return <p className={styles.note}>{field.label}</p>;
  if (field.kind === 'fixed') return <FixedSetting {...field} />;
  if (field.kind === 'select') {
    const { kind: _, onChange, ...list } = field;
    const change = (value: string) => {
      onChoose(list.name, value);
      onChange?.(value);
    };
    return <LabeledSelectField {...list} onChange={change} />;
  }
  const { kind, ...text } = field;
  return kind === 'input' ? (
    <DraftBoundInput {...place} {...text} />
  ) : (
    <DraftBoundTextarea {...place} {...text} rows={3} />
  );
}
