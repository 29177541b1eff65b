import { notePress } from '../../../base/pressSeries';
import { Button } from '../../../ui/Button';
import { StatusLine } from '../../../ui/StatusLine';
import type { Message } from '../../../ui/Tone';
import { v2SizeProblem } from '../v2GenerationRequest';
import { DraftForm, type DraftFormProps } from './DraftForm';
import { selectedValue } from './FormField';
import { PricedSubmit, type PricedSubmitProps } from './PricedSubmit';
import { type Gpt25Resolution, promptFormFields } from './promptFormFields';

interface Gpt25Status extends Gpt25Resolution {
  submitLabel: string;
  message: Message;
}

/** The prompts and parameters of a generation page. `gpt25Status` is given while Vessa 3.5 is chosen. */
export function PromptFieldsPanel({
  gpt25Status,
  ...props
}: DraftFormProps & PricedSubmitProps & { gpt25Status?: Gpt25Status }) {
  return (
    <DraftForm
      {...props}
      fieldsFor={(draft) => promptFormFields(props, draft, gpt25Status)}
      footFor={(formId, fields) =>
        gpt25Status ? (
          <Gpt25Submit {...gpt25Status} formId={formId} ratio={selectedValue(fields, '输出比例') ?? ''} />
        ) : (
          <PricedSubmit {...props} formId={formId} fields={fields} />
        )
      }
    />
  );
}

function Gpt25Submit({ formId, ratio, ...status }: Gpt25Status & { formId: string; ratio: string }) {
  const tier = status.capability.resolutionOptions.find(({ value }) => value === status.resolution);
  const problem = v2SizeProblem(tier, ratio, '当前母图清晰度暂不可用');
  return (
    <>
      <StatusLine message={problem ? { text: problem, tone: 'warning' } : status.message} />
      <Button
        type="submit"
        form={formId}
        look="strong"
        size="large"
        wide
        disabled={status.disabled || Boolean(problem)}
        onClickCapture={notePress}
      >
        {status.submitLabel}
      </Button>
    </>
  );
}
