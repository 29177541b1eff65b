import { useId } from 'react';
import { notePress } from '../../base/pressSeries';
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { usePrice } from '../../forms/price/usePrice';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { PointPrice } from '../../ui/PointPrice';
import { StatusLine } from '../../ui/StatusLine';
import type { BatchState } from '../BatchWorkspace';
import { BatchFooter } from '../composer/BatchFooter';
import { ordinaryPriceRequest } from '../ordinaryImageRequest';
import { useNextPress } from '../useNextPress';
import { sanitizePoseText } from './listPoseLibraryEntries';
import styles from './PoseGenerationPage.module.css';
import type { PoseGenerationWorkspace } from './PoseGenerationWorkspace';
import { isUnsubmitted, pendingSummary } from './pendingSummary';
import { missingForPoses } from './preparePoseBatch';
import { usePoseGenerationView } from './usePoseGenerationView';

const BUSY_TEXTS: Partial<Record<BatchState['activity'], string>> = {
  loading: '正在加载…',
  materials: '正在准备素材…',
};

export function PoseGenerationFooter({ workspace }: { workspace: PoseGenerationWorkspace }) {
  const view = usePoseGenerationView(workspace);
  const { draft, assets, activity, locked, capability, pending, sending } = view;
  const [outputDir, setOutputDir] = useToolOutputDir('pose_generation', workspace.options.businessMode);
  const unsent = workspace.unsubmitted();
  const { next, refusal, count } = useNextPress(workspace);
  const unsentPriceId = useId();
  const folders = [...new Set(unsent.map((task) => task.outputDir))];
  const hasMaterials = Boolean(draft.model) && draft.garments.length > 0;
  // Requests of a batch that is still being prepared are not stored yet.
  const canStop =
    sending.length > 0 &&
    (activity === 'preparing' || pending.some((task) => isUnsubmitted(task) && sending.includes(task.id)));
  const { apiClient, businessMode } = workspace.options;
  const price = usePrice(apiClient, [
    { make: (id) => ordinaryPriceRequest(businessMode, draft.settings, id), count },
  ]);
  const unsentPrice = usePrice(apiClient, [], { left: unsent });
  const chooseFolder = async () => {
    const chosen = await workspace.chooseOutputDir(outputDir);
    if (chosen) setOutputDir(chosen);
  };
  return (
    <BatchFooter
      outputDir={outputDir}
      onChooseOutputDir={chooseFolder}
      capability={capability}
      unavailableText={sanitizePoseText(capability.message, '正在检查生成能力…')}
      message={view.message}
      busyText={locked ? (BUSY_TEXTS[activity] ?? '正在提交…') : ''}
      next={next}
      refusal={refusal}
      price={price}
      missing={missingForPoses(draft, assets)}
      label={hasMaterials ? `开始生成 · ${count} 张` : '添加模特和服装后开始生成'}
      hasArrow={hasMaterials}
      onStart={() => void workspace.generate(outputDir, { shown: next })}
      onAnother={() => void workspace.generate(outputDir, { isAnother: true, shown: next })}
    >
      {(pending.length > unsent.length || canStop) && (
        <div className={styles.row}>
          <p className={styles.note}>{pendingSummary(pending, sending)}</p>
          {canStop && (
            <Button look="quiet" size="small" onClick={workspace.cancelUnsubmitted}>
              停止提交
            </Button>
          )}
          {pending.length > unsent.length && (
            <Button look="quiet" size="small" disabled={locked} onClick={() => workspace.recover()}>
              恢复任务
            </Button>
          )}
        </div>
      )}
      {unsentPrice && (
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
          <StatusLine message={unsentPrice.news} />
          <div className={styles.row}>
            <PointPrice id={unsentPriceId} {...unsentPrice} hidden={locked} />
            <Button
              aria-describedby={unsentPriceId}
              disabled={locked}
              busy={unsentPrice.isAsking}
              onClickCapture={notePress}
              onClick={() => unsentPrice.press(workspace.continueUnsubmitted)}
            >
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
