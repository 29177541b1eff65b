import { useSelector } from '../../base/useSelector';
import { PaidButton } from '../../forms/price/PaidButton';
import { usePrice } from '../../forms/price/usePrice';
import { generateSet } from '../generation/generateSet';
import { setImageRequest } from '../generation/setImageRequest';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { leftRequests, setFormStatus, setObstacles } from '../state/setFormStatus';

function selectButton(state: SetDesignerState) {
  const { canGenerate, canContinueSet, askedCount, asked, orderNote } = setFormStatus(state);
  const { pending, submissionGuard, poster, phase } = state;
  const isSending = pending ? pending.kind === 'generation' : submissionGuard !== '' || poster.busy;
  const [obstacle] = setObstacles(state);
  return {
    canContinueSet,
    askedCount,
    asked,
    orderNote,
    answer: poster.message,
    left: leftRequests(state),
    isRunning: isSending && !canGenerate,
    runningText: phase === 'submitting' ? '提交中' : '生成中',
    waitsFor: obstacle?.mustWait && obstacle.refusal,
    missing: obstacle && !obstacle.mustWait && (obstacle.warning ?? obstacle.refusal),
    editorMissing: obstacle?.editorWarning,
    field: obstacle?.field,
  };
}

const selectSettings = ({ businessMode, model, resolution, format, ratio }: SetDesignerState) => ({
  businessMode,
  model,
  resolution,
  format,
  ratio,
});

/** An image of a set as it is priced, without a prompt and references. */
const pricedImage = { index: 1, image_type: '主图', references: [], prompt: '商品', negative_prompt: '' };

export function GenerateButton({
  designer,
  inEditor = false,
}: {
  designer: SetDesigner;
  inEditor?: boolean;
}) {
  const { canContinueSet, askedCount, orderNote, left, isRunning, runningText, waitsFor, field, ...view } =
    useSelector(designer.store, selectButton);
  const missing = (inEditor && view.editorMissing) || view.missing;
  const { ratio, ...settings } = useSelector(designer.store, selectSettings);
  const make = (id: string) =>
    setImageRequest({ ...settings, references: [] }, { ...pricedImage, ratio }, id).payload;
  const price = usePrice(designer.api, [{ make, count: askedCount }], { left });
  const label = canContinueSet ? '继续生成' : '生成套图';
  return (
    <PaidButton
      label={inEditor ? '生成整套图片' : label}
      price={price}
      missing={missing ? { text: missing, field } : undefined}
      disabled={!isRunning && waitsFor}
      busy={isRunning}
      busyText={runningText}
      // The status line tells the other answers.
      message={view.answer.reason === 'outdated' ? view.answer : { text: orderNote, tone: 'neutral' }}
      onPress={() => void generateSet(designer, undefined, view.asked)}
    />
  );
}
