/*
 * Joins the outfit workspace to its page: the form and footer work on the workspace that
 * `useBatchWorkspace` supplies, while the results panel shows the tasks of this tool. Saving a
 * result elsewhere goes through the workspace, but regenerating one replays its task directly with
 * the API client and session.
 */
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { GenerationResultsPanel } from '../../tasks/cards/GenerationResultsPanel';
import { replayTask } from '../../tasks/replay/replayTask';
import { ComposerPage } from '../../ui/ComposerPage';
import { HiddenHeading } from '../../ui/HiddenHeading';
import type { BatchWorkspaceOptions } from '../BatchWorkspace';
import { useBatchWorkspace } from '../useBatchWorkspace';
import styles from './OutfitBatchPage.module.css';
import { OutfitFooter } from './OutfitFooter';
import { OutfitForm } from './OutfitForm';
import { OutfitWorkspace } from './OutfitWorkspace';

/** Dresses base photos in garments, many at a time, optionally with another face. */
export function OutfitBatchPage({ title, ...options }: BatchWorkspaceOptions & { title: string }) {
  const { apiClient, session, businessMode } = options;
  const running = useBatchWorkspace(OutfitWorkspace, options);
  const [outputDir, setOutputDir] = useToolOutputDir('outfit_batch', businessMode);
  // Comes after both hooks, because React needs the same hooks in the same order on each render.
  if (!running) return null;
  // As the form's React key, `key` makes the form mount afresh, without its old local state,
  // whenever it changes.
  const { workspace, key } = running;
  return (
    <ComposerPage
      label="批量换装设置"
      composer={<OutfitForm key={key} workspace={workspace} />}
      foot={<OutfitFooter workspace={workspace} outputDir={outputDir} onOutputDir={setOutputDir} />}
    >
      <HiddenHeading>{title}</HiddenHeading>
      <section className={styles.results} aria-label="换装结果">
        <GenerationResultsPanel
          page="outfit_batch"
          businessMode={businessMode}
          appearance="workspace"
          limit={100}
          emptyTitle="暂无换装结果"
          emptyDescription="添加服装和底图后生成，结果会显示在这里。"
          onResave={(task, folder) => workspace.saveTask({ ...task, outputDir: folder })}
          onRegenerate={(task) => replayTask(task, apiClient, session)}
        />
      </section>
    </ComposerPage>
  );
}
