import { notePress } from '../base/pressSeries';
import { isRuntimeBusy, runtimeStatusLabel, type TaskRuntime } from '../tasks/records/TaskRuntime';
import { Button } from '../ui/Button';

interface SubmitActionButtonProps {
  label: string;
  runtime: TaskRuntime;
  /** The id of the form, when the button is outside it. */
  form?: string;
}

/** Submits a form, and shows its progress until it can be submitted again. */
export function SubmitActionButton({ label, runtime, form }: SubmitActionButtonProps) {
  const busy = isRuntimeBusy(runtime);
  return (
    <Button
      type="submit"
      form={form}
      look="strong"
      size="large"
      wide
      busy={busy}
      busyText={busy ? runtimeStatusLabel(runtime.status) : undefined}
      onClickCapture={notePress}
    >
      {label}
    </Button>
  );
}
