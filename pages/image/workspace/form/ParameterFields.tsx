import { DraftForm, type DraftFormProps } from './DraftForm';
import { PricedSubmit, type PricedSubmitProps } from './PricedSubmit';
import { parameterFormFields } from './parameterFormFields';

/** The variant of `PromptFieldsPanel` that asks for parameters in place of a prompt for each picture. */
export function ParameterFields(props: DraftFormProps & PricedSubmitProps) {
  return (
    <DraftForm
      {...props}
      fieldsFor={(draft) => parameterFormFields(props, draft)}
      footFor={(formId, fields) => <PricedSubmit {...props} formId={formId} fields={fields} />}
    />
  );
}
