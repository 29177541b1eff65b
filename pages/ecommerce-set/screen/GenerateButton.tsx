import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { generateSet } from '../generation/generateSet';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { setFormStatus } from '../state/setFormStatus';

function selectButton(state: SetDesignerState) {
  const { canGenerate, canContinueSet } = setFormStatus(state);
  const { pending, submissionGuard, poster, phase } = state;
  const isSending = pending ? pending.kind === 'generation' : submissionGuard !== '' || poster.busy;
  return {
    canGenerate,
    canContinueSet,
    isRunning: isSending && !canGenerate,
    runningText: phase === 'submitting' ? '提交中' : '生成中',
  };
}

export function GenerateButton({
  designer,
  inEditor = false,
}: {
  designer: SetDesigner;
  inEditor?: boolean;
}) {
  const { canGenerate, canContinueSet, isRunning, runningText } = useSelector(designer.store, selectButton);
  const label = canContinueSet ? '继续生成' : '生成套图';
  return (
    <Button
      look="strong"
      size="large"
      wide={!inEditor}
      busy={isRunning}
      busyText={runningText}
      disabled={!canGenerate}
      onClick={() => generateSet(designer)}
    >
      {inEditor ? '生成整套图片' : label}
    </Button>
  );
}
