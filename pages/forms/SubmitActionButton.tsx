import { isRuntimeBusy, runtimeStatusLabel, type TaskRuntime } from '../tasks/records/TaskRuntime';
import { Button } from '../ui/Button';

/** Sends a form, and says what happens to it until it can be sent again. */
export function SubmitActionButton({ label, runtime }: { label: string; runtime: TaskRuntime }) {
  const busy = isRuntimeBusy(runtime);
  return (
    <Button
      type="submit"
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
