import { workspaceDescription } from '../../../contracts/values/pages';
import { GenerationResultsPanel } from '../../tasks/cards/GenerationResultsPanel';
import { PendingRequestsLine } from '../../tasks/cards/PendingRequestsLine';
import { isUnsaved } from '../../tasks/records/GenerationTask';
import { runtimeStatusLabel, type TaskRuntime } from '../../tasks/records/TaskRuntime';
import { replayTask } from '../../tasks/replay/replayTask';
import { ComposerPage } from '../../ui/ComposerPage';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { PageHeader } from '../../ui/PageHeader';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import type { Tone } from '../../ui/Tone';
import { PosterComposer } from './PosterComposer';
import { TutorialVideoButton } from './TutorialVideoButton';
import { type GenerationPageProps, useGenerationPage } from './useGenerationPage';
import { WorkspacePanels } from './WorkspacePanels';

const TONES: { [status in TaskRuntime['status']]?: Tone } = {
  idle: 'neutral',
  completed: 'success',
  failed: 'error',
};

/** Main images, detail pages and buyer photos cut from one collage; a single poster; or a video. */
export function GenerationPage(props: GenerationPageProps) {
  const { page, title, businessMode, apiClient, session } = props;
  const state = useGenerationPage(props);
  const { runner, runtime, task, isV2 } = state;
  const subtitle =
    isV2 && page === 'detail'
      ? `生成 1 张 ${state.choice.resolution} 母图，按实际像素裁切为 9 张详情页方案；切片不等同母图清晰度。`
      : workspaceDescription(page, businessMode);
  const Composer = page === 'poster' ? PosterComposer : WorkspacePanels;
  return (
    <ComposerPage label={`${title}设置`} composer={<Composer {...props} state={state} />}>
      <PageHeader title={title} subtitle={subtitle}>
        <TutorialVideoButton page={page} />
        {!isV2 && (
          <StatusChip
            // A paid picture that isn't saved yet must not read as a failed generation.
            label={task && isUnsaved(task) ? '保存失败' : runtimeStatusLabel(runtime.status)}
            tone={TONES[runtime.status] ?? 'working'}
          />
        )}
      </PageHeader>
      {/* With Vessa 3.5 chosen, the message stands above the button. */}
      {!isV2 && runner.message.text && <StatusLine message={runner.message} />}
      <PendingRequestsLine pending={runner.pending} onCancel={() => void runner.cancelPending()} />
      <HiddenHeading level={2}>生成结果</HiddenHeading>
      <GenerationResultsPanel
        businessMode={businessMode}
        page={page}
        emptyTitle={page === 'video' ? '暂无视频任务' : '暂无图片任务'}
        emptyDescription="生成结果会显示在这里。"
        onRestore={state.restore}
        onRegenerate={page === 'video' ? undefined : (source) => replayTask(source, apiClient, session)}
      />
    </ComposerPage>
  );
}
