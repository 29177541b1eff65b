import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { BatchFooter } from '../composer/BatchFooter';
import styles from './PoseGenerationPage.module.css';
import type { PoseGenerationWorkspace } from './PoseGenerationWorkspace';
import { isUnsubmitted, pendingSummary } from './pendingSummary';
import { totalOf } from './poseGenerationDraft';
import { usePoseGenerationView } from './usePoseGenerationView';

const BUSY_TEXTS = {
  loading: '正在加载…',
  importing: '正在准备素材…',
  preparing: '正在提交…',
  idle: '正在提交…',
};

export function PoseGenerationFooter({ workspace }: { workspace: PoseGenerationWorkspace }) {
  const { draft, activity, locked, capability, pending, sending, message } = usePoseGenerationView(workspace);
  const [outputDir, setOutputDir] = useToolOutputDir('pose_generation', workspace.options.businessMode);
  const unsent = pending.filter((task) => isUnsubmitted(task) && !sending.includes(task.id));
  const folders = [...new Set(unsent.map((task) => task.outputDir))];
  const total = draft.model ? totalOf(draft) : 0;
  const chooseFolder = async () => {
    const chosen = await orvanta.selectDirectory(outputDir).catch(() => '');
    if (chosen) setOutputDir(chosen);
  };
  return (
    <BatchFooter
      outputDir={outputDir}
      onChooseOutputDir={chooseFolder}
      capability={capability}
      pendingCount={0}
      message={message}
      busyText={locked ? BUSY_TEXTS[activity] : ''}
      canStart={total > 0 && total <= 100}
      total={total}
      emptyLabel="添加模特和服装后开始生成"
      onStart={() => void workspace.generate(outputDir)}
    >
      {pending.length > unsent.length && (
        <div className={styles.row}>
          <p className={styles.note}>{pendingSummary(pending, sending)}</p>
          <Button look="quiet" size="small" disabled={locked} onClick={workspace.recover}>
            恢复任务
          </Button>
        </div>
      )}
      {unsent.length > 0 && (
        <section className={styles.unsent} aria-label="继续未提交的原请求">
          <b>原请求尚未提交 · {unsent.length} 个</b>
          <p className={styles.note}>
            沿用原模型、素材、参数和保存目录；点击继续后才会提交，扣点以服务端为准。
          </p>
          <Collapsible title={`原保存目录 · ${folders.length} 个`}>
            {folders.map((folder) => (
              <p key={folder} className={styles.note}>
                {folder}
              </p>
            ))}
          </Collapsible>
          <div className={styles.row}>
            <Button disabled={locked} onClick={workspace.continueUnsubmitted}>
              继续未提交的 {unsent.length} 个任务
            </Button>
            <Button look="quiet" disabled={locked} onClick={workspace.cancelUnsubmitted}>
              取消
            </Button>
          </div>
        </section>
      )}
    </BatchFooter>
  );
}
