import { isRuntimeBusy, runtimeStatusLabel, type TaskRuntime } from '../tasks/records/TaskRuntime';
import { Button } from '../ui/Button';

interface SubmitActionButtonProps {
  label: string;
  runtime: TaskRuntime;
  /** The id of the form, when the button stands outside it. */
  form?: string;
}

/** Sends a form, and says what happens to it until it can be sent again. */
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
    >
      {label}
    </Button>
  );
}
