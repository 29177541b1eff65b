import { useSelector } from '../../base/useSelector';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { Message } from '../../ui/Tone';
import { BatchFooter } from '../composer/BatchFooter';
import { OUTFIT_LIMIT } from './allocateOutfitPairs';
import type { OutfitWorkspace } from './OutfitWorkspace';
import { useOutfitView } from './useOutfitView';

interface OutfitFooterProps {
  workspace: OutfitWorkspace;
  outputDir: string;
  onOutputDir: (folder: string) => void;
}

const BUSY_TEXTS = {
  poses: '正在识别姿势…',
  materials: '正在准备素材…',
  loading: '正在加载工作区…',
  preparing: '正在提交…',
  idle: '正在提交…',
};

/** Without those that only support can settle: nothing goes on for them in the background. */
const countPending = ({ pending }: { pending: readonly GenerationTask[] }) =>
  pending.filter(({ generationSubmissionState: state }) => state !== 'support_required').length;

export function OutfitFooter({ workspace, outputDir, onOutputDir }: OutfitFooterProps) {
  const { runners } = workspace;
  const { state, capability, busy, total } = useOutfitView(workspace);
  const pendingCount = useSelector(runners.v2, countPending) + useSelector(runners.legacy, countPending);
  const runnerMessage = useSelector<{ message: Message }, Message>(
    runners.runnerOf(state.settings.model),
    ({ message }) => message,
  );
  const isReady = state.garments.length > 0 && state.models.length > 0 && !state.missingFace;
  const chooseOutputDir = async () => {
    const folder = await workspace.chooseOutputDir(outputDir);
    if (folder) onOutputDir(folder);
  };
  return (
    <BatchFooter
      outputDir={outputDir}
      onChooseOutputDir={chooseOutputDir}
      capability={capability}
      isJustStarted={state.isJustStarted}
      unavailableText={capability.message || '正在检查可用能力…'}
      pendingCount={pendingCount}
      message={state.message.text ? state.message : runnerMessage}
      busyText={busy ? BUSY_TEXTS[state.activity] : ''}
      disabled={!isReady || total === 0 || total > OUTFIT_LIMIT}
      label={total > 0 ? `开始生成（${total} 张）` : isReady ? '填写数量后开始生成' : '添加服装和底图'}
      hasArrow={total > 0}
      onStart={() => void workspace.startBatch(outputDir)}
    />
  );
}
