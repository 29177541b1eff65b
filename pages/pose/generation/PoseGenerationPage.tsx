import { GenerationResultsPanel } from '../../tasks/cards/GenerationResultsPanel';
import { replayTask } from '../../tasks/replay/replayTask';
import { ComposerPage } from '../../ui/ComposerPage';
import { HiddenHeading } from '../../ui/HiddenHeading';
import type { BatchWorkspaceOptions } from '../BatchWorkspace';
import { useBatchWorkspace } from '../useBatchWorkspace';
import { PoseGenerationFooter } from './PoseGenerationFooter';
import styles from './PoseGenerationPage.module.css';
import { PoseGenerationWorkspace } from './PoseGenerationWorkspace';
import { PoseMaterials } from './PoseMaterials';
import { PoseSettings } from './PoseSettings';
import { pickReplacementPose } from './pickReplacementPose';
import { usePoseGenerationView } from './usePoseGenerationView';

/** Three of the largest batches. */
const MOST_CARDS = 300;

function PoseGenerationForm({
  workspace,
  onOpenPoseStudio,
}: {
  workspace: PoseGenerationWorkspace;
  onOpenPoseStudio: () => void;
}) {
  const view = usePoseGenerationView(workspace);
  return (
    <>
      <PoseMaterials workspace={workspace} view={view} onOpenPoseStudio={onOpenPoseStudio} />
      <PoseSettings workspace={workspace} view={view} />
    </>
  );
}

/** Model photos of garments, each in a pose drawn from the bound pool. */
export function PoseGenerationPage({
  title,
  onNavigate,
  ...options
}: BatchWorkspaceOptions & { title: string; onNavigate: (page: string) => void }) {
  const { apiClient, session, businessMode } = options;
  const running = useBatchWorkspace(PoseGenerationWorkspace, options);
  if (!running) return null;
  const { workspace, key } = running;
  return (
    <ComposerPage
      label="姿势参考生图设置"
      composer={
        <PoseGenerationForm
          key={key}
          workspace={workspace}
          onOpenPoseStudio={() => onNavigate('pose_studio')}
        />
      }
      foot={<PoseGenerationFooter workspace={workspace} />}
    >
      <HiddenHeading>{title}</HiddenHeading>
      <section className={styles.results} aria-label="姿势参考生图结果">
        <GenerationResultsPanel
          page="pose_generation"
          businessMode={businessMode}
          appearance="workspace"
          limit={MOST_CARDS}
          headingNote="每张对应一个参考姿势"
          emptyTitle="上传模特与服装后查看任务"
          emptyDescription="选择姿势参考、填写数量与提示词后即可生成。"
          onResave={(task, folder) => workspace.saveTask({ ...task, outputDir: folder })}
          onRegenerate={(task) =>
            replayTask(task, apiClient, session, (source) => pickReplacementPose(source, apiClient))
          }
        />
      </section>
    </ComposerPage>
  );
}
