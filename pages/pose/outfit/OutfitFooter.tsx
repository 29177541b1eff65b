/*
 * Turns the workspace's state into what the shared batch footer shows and does. The form's state
 * decides which field is missing and how the button is labelled, while `useNextPress` says what a
 * press would order now. That same `next` goes back to `startBatch` as `shown`, so the workspace
 * can compare the order with what the user saw.
 */
import { useSelector } from '../../base/useSelector';
import { usePrice } from '../../forms/price/usePrice';
import type { Missing } from '../../forms/useMissingField';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { Message } from '../../ui/Tone';
import { isGoingOn } from '../BatchRunners';
import { BatchFooter } from '../composer/BatchFooter';
import { ordinaryPriceRequest } from '../ordinaryImageRequest';
import { useNextPress } from '../useNextPress';
import { OUTFIT_LIMIT } from './allocateOutfitPairs';
import type { OutfitState } from './OutfitState';
import type { OutfitWorkspace } from './OutfitWorkspace';
import { useOutfitView } from './useOutfitView';

interface OutfitFooterProps {
  workspace: OutfitWorkspace;
  outputDir: string;
  onOutputDir: (folder: string) => void;
}

/**
 * `idle` has a text as well, because `busy` comes from the view and not from the activity alone.
 */
const BUSY_TEXTS = {
  poses: '正在识别姿势…',
  materials: '正在准备素材…',
  loading: '正在加载工作区…',
  preparing: '正在提交…',
  idle: '正在提交…',
};

const countPending = ({ pending }: { pending: readonly GenerationTask[] }) =>
  pending.filter(isGoingOn).length;

/**
 * The first failing check wins, so a face that is gone is reported before an empty form. A total
 * of 0 asks for quantities, 100 passes, and 101 is refused.
 */
function missingOutfitField(
  { garments, models, missingFace }: OutfitState,
  total: number,
): Missing | undefined {
  if (missingFace) return { text: '指定脸素材已移除，请重新选择或移除图一后再生成', field: 'face' };
  if (garments.length === 0) return { text: '请先添加服装', field: 'garment' };
  if (models.length === 0) return { text: '请先添加底图', field: 'model' };
  if (total === 0) return { text: '请填写生成数量', field: 'quantity' };
  return total > OUTFIT_LIMIT ? { text: '单批最多 100 张，请调整数量。', field: 'quantity' } : undefined;
}

export function OutfitFooter({ workspace, outputDir, onOutputDir }: OutfitFooterProps) {
  const { runners } = workspace;
  const { state, capability, busy, total } = useOutfitView(workspace);
  const { next, refusal, count } = useNextPress(workspace);
  // Pending tasks of both runners count, whichever model is selected now, since a batch may have
  // been started before the model was changed.
  const pendingCount = useSelector(runners.v2, countPending) + useSelector(runners.legacy, countPending);
  // Follows the runner of the selected model. Its message is shown only while the workspace has
  // none of its own.
  const runnerMessage = useSelector<{ message: Message }, Message>(
    runners.runnerOf(state.settings.model),
    ({ message }) => message,
  );
  const isReady = state.garments.length > 0 && state.models.length > 0 && !state.missingFace;
  const { apiClient, businessMode } = workspace.options;
  // The price is for `count`, the pictures of the next press, which can be fewer than `total` when
  // some are already being made.
  const price = usePrice(apiClient, [
    { make: (id) => ordinaryPriceRequest(businessMode, state.settings, id), count },
  ]);
  const chooseOutputDir = async () => {
    const folder = await workspace.chooseOutputDir(outputDir);
    // An empty result leaves the current folder as it is.
    if (folder) onOutputDir(folder);
  };
  return (
    <BatchFooter
      outputDir={outputDir}
      onChooseOutputDir={chooseOutputDir}
      capability={capability}
      next={next}
      refusal={refusal}
      unavailableText={capability.message || '正在检查可用能力…'}
      pendingCount={pendingCount}
      message={state.message.text ? state.message : runnerMessage}
      busyText={busy ? BUSY_TEXTS[state.activity] : ''}
      price={price}
      missing={missingOutfitField(state, total)}
      label={total > 0 ? `开始生成（${count} 张）` : isReady ? '填写数量后开始生成' : '添加服装和底图'}
      hasArrow={total > 0}
      onStart={() => void workspace.startBatch(outputDir, { shown: next })}
      onAnother={() => void workspace.startBatch(outputDir, { isAnother: true, shown: next })}
    />
  );
}
