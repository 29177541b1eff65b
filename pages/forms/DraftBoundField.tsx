import { type ComponentProps, useEffect, useEffectEvent, useState } from 'react';
import type { BusinessMode } from '../../contracts/values/businessMode';
import type { PageKey } from '../../contracts/values/pages';
import { LabeledInputField } from '../ui/LabeledInputField';
import { LabeledTextareaField } from '../ui/LabeledTextareaField';
import {
  type DraftFieldUpdate,
  draftFieldValue,
  FORM_DRAFT_FIELD_UPDATE_EVENT,
  saveFormDraftField,
} from './formDrafts';

interface DraftBound {
  page: PageKey;
  businessMode: BusinessMode;
  name: string;
  defaultValue?: string;
  /** Called on every change. The initial value is `draftFieldValue`. */
  onValueChange?: (value: string) => void;
}

type FieldProps<Field extends typeof LabeledInputField | typeof LabeledTextareaField> = DraftBound &
  Omit<ComponentProps<Field>, keyof DraftBound | 'value' | 'onChange'>;

/** Binds a field to the page's draft, which stores what is typed and which a template can set. */
function useDraftBound<Props extends DraftBound>(props: Props) {
  const { page, businessMode, name, defaultValue = '', onValueChange, ...field } = props;
  const place = JSON.stringify([page, businessMode, name, defaultValue]);
  const stored = () => ({ place, text: draftFieldValue(page, businessMode, name, defaultValue) });
  const [kept, setKept] = useState(stored);
  let shown = kept;
  if (kept.place !== place) {
    shown = stored();
    setKept(shown);
  }

  const show = (text: string) => {
    setKept({ place, text });
    onValueChange?.(text);
  };
  const take = useEffectEvent((event: Event) => {
    const { detail } = event as CustomEvent<DraftFieldUpdate>;
    const { only = { page, businessMode } } = detail;
    if (detail.name === name && only.page === page && only.businessMode === businessMode)
      show(detail.value ?? '');
  });
  useEffect(() => {
    addEventListener(FORM_DRAFT_FIELD_UPDATE_EVENT, take);
    return () => removeEventListener(FORM_DRAFT_FIELD_UPDATE_EVENT, take);
  }, []);

  const change = (text: string) => {
    show(text);
    saveFormDraftField(page, businessMode, name, text);
  };
  return { ...field, name, value: shown.text, onChange: change };
}

export const DraftBoundInput = (props: FieldProps<typeof LabeledInputField>) => (
  <LabeledInputField {...useDraftBound(props)} />
);

export const DraftBoundTextarea = (props: FieldProps<typeof LabeledTextareaField>) => (
  <LabeledTextareaField {...useDraftBound(props)} />
);
