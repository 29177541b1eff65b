import { useSelector } from '../../base/useSelector';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import { isAt } from '../../tasks/records/requestStage';
import { Button } from '../../ui/Button';
import { FolderPath } from '../../ui/FolderPath';
import { chooseSetOutputFolder } from '../form/outputFolder';
import { cancelUnsentRequests } from '../generation/startSetV2Generation';
import { resaveSetRecords, saveWholeSetV2 } from '../records/saveSetResults';
import { findUnfinishedPreviewChild } from '../records/setPreview';
import { isWholeSetV2 } from '../records/setRecords';
import { shownSetImages } from '../records/setRecordView';
import { ecommercePendingAction } from '../requests/EcommerceSetPendingRequest';
import { stopForegroundWait } from '../requests/followSetRequest';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { pageBusy } from '../state/setFormStatus';
import { GenerateButton } from './GenerateButton';
import { Note } from './Note';
import styles from './SetGeneration.module.css';
import { SetStatus } from './SetStatus';
import section from './section.module.css';

function selectGeneration(state: SetDesignerState) {
  const { poster, wholeSet, records, currentSetId, saveNotice } = state;
  const requests = [...poster.pending, ...wholeSet.pending];
  const current = records.find(({ id }) => id === currentSetId);
  const saved = shownSetImages(state.results).length > 0 ? current : undefined;
  return {
    outputDir: state.outputDir,
    isBusy: pageBusy(state),
    saveNotice: saveNotice?.setId === currentSetId ? saveNotice : null,
    isWorking:
      poster.busy ||
      requests.some((entry) => !isUnsent(entry) && !isAt(entry, 'missing')) ||
      findUnfinishedPreviewChild(records) !== undefined,
    canCancel: requests.some(isUnsent) && !poster.busy,
    canStopWaiting: ecommercePendingAction(state.pending) === 'cancel_wait',
    canResave: saved !== undefined && !isWholeSetV2(saved),
    canSaveWholeSet: saved !== undefined && isWholeSetV2(saved),
    isResaving: state.isResaving || wholeSet.busy,
    wholeSetMessage: wholeSet.message.text,
  };
}

/** The foot of the controls: the generate button, the folder, and how the work stands. */
export function SetGeneration({ designer }: { designer: SetDesigner }) {
  const view = useSelector(designer.store, selectGeneration);
  return (
    <div className={styles.foot}>
      <GenerateButton designer={designer} />
      <div className={styles.folder}>
        <fieldset aria-label="保存路径">
          <span className={section.note}>保存路径</span>
          <FolderPath path={view.outputDir} placeholder="未选择" />
        </fieldset>
        <Button disabled={view.isBusy} onClick={() => chooseSetOutputFolder(designer)}>
          选择文件夹
        </Button>
      </div>
      <div className={styles.news}>
        <div role="status">
          <Note tone={view.saveNotice?.tone}>{view.saveNotice?.text}</Note>
          <Note>{view.isWorking && '任务处理中，结果会自动更新'}</Note>
          <Note>{view.wholeSetMessage}</Note>
        </div>
        <SetStatus designer={designer} />
      </div>
      <div className={styles.actions}>
        {view.canCancel && (
          <Button size="small" onClick={() => cancelUnsentRequests(designer)}>
            取消未提交请求
          </Button>
        )}
        {view.canStopWaiting && (
          <Button size="small" onClick={() => stopForegroundWait(designer)}>
            取消等待
          </Button>
        )}
        {view.canSaveWholeSet && (
          <Button size="small" disabled={view.isResaving} onClick={() => saveWholeSetV2(designer)}>
            保存原套图结果
          </Button>
        )}
        {view.canResave && (
          <Button size="small" disabled={view.isResaving} onClick={() => resaveSetRecords(designer)}>
            重新保存到本地
          </Button>
        )}
      </div>
    </div>
  );
}
