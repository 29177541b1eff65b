import { type ReactNode, useState } from 'react';
import { POSE_PHOTO_TYPES } from '../../../../contracts/pose/poseAssets';
import { twoDigits } from '../../../../contracts/values/twoDigits';
import { notePress } from '../../../base/pressSeries';
import { Button } from '../../../ui/Button';
import { ConfirmDialog } from '../../../ui/ConfirmDialog';
import { DropArea } from '../../../ui/DropArea';
import { onFirstClick } from '../../../ui/onFirstClick';
import { StatusLine } from '../../../ui/StatusLine';
import { Toolbar } from '../../../ui/Toolbar';
import { UploadLabel } from '../../../ui/UploadLabel';
import { PoseCard, type PoseSelecting, togglePress } from '../../composer/PoseCard';
import { OWN_POSE_PRICE, posePreparationLabel } from '../../mannequin/MannequinPreparation';
import type { PoseFormProps } from '../PoseFormProps';
import { receiptKey } from '../submit/poseSources';
import styles from './PoseLibraryDialog.module.css';
import type { CustomPoseItem } from './poseLibraryView';

interface OwnPosesProps extends PoseFormProps {
  items: readonly CustomPoseItem[];
  selecting?: PoseSelecting;
  onUpload: (files: File[]) => void;
}

export function OwnPoses({ workspace, state, items, selecting, onUpload }: OwnPosesProps) {
  const { custom, library } = workspace;
  const [toDelete, setToDelete] = useState('');
  const { busy, dialog, isLoadingMore } = state;
  const isLocked = busy || state.deletingAssetId !== '';
  const isOccupied = busy || state.isUploadingPoses;
  const tiles = state.localUploads.filter(({ receiptId }) => !receiptId);
  const uploaded = items.filter(({ receiptId }) => !receiptId);
  const ready = items.filter(({ receiptId }) => receiptId);
  const isLoading = Boolean(dialog?.isLoadingUploads);

  const deletion = ({ name, referenceAssetId }: CustomPoseItem) => ({
    label: `删除${name}`,
    disabled: isLocked,
    onClick: () => {
      if (workspace.mayDeleteUploadedPose(referenceAssetId)) setToDelete(referenceAssetId);
    },
  });

  return (
    <div className={styles.own}>
      <div className={styles.upload}>
        <DropArea
          label="上传自定义姿势图"
          accept={POSE_PHOTO_TYPES.join()}
          multiple
          disabled={isOccupied}
          onFiles={onUpload}
        >
          <UploadLabel>选择图片</UploadLabel>
          <span>JPEG / PNG / AVIF · 最多 10 张</span>
        </DropArea>
        <div>
          <h3 className={styles.head}>
            我的上传 <small>上传后可在同一账号换电脑继续使用</small>
          </h3>
          <p className={styles.note}>{OWN_POSE_PRICE}</p>
        </div>
      </div>
      <StatusLine message={dialog?.uploadsError ?? ''} tone="error" />
      <div className={styles.groups}>
        <PoseGroup label="正在上传的本地姿势图">
          {tiles.map(({ id, file, status }) => (
            <PoseCard
              key={id}
              isToolbarItem
              title={file.name}
              file={file}
              status={status}
              remove={{
                label: `移除 ${file.name}`,
                disabled: isOccupied,
                onClick: () => custom.removeLocalPoseUpload(id),
              }}
            />
          ))}
        </PoseGroup>
        <PoseGroup label="已确认的云姿势参考图">
          {ready.map((item, index) => (
            <PoseCard
              key={item.referenceAssetId}
              isToolbarItem
              title={item.name}
              number={twoDigits(index + 1)}
              src={item.previewUrl}
              file={item.file}
              status={item.error ?? '姿势已经就绪'}
              press={togglePress(
                selecting && { ...selecting, disabled: isLocked },
                receiptKey(item.receiptId ?? ''),
                item.name,
              )}
              remove={deletion(item)}
            />
          ))}
        </PoseGroup>
        <PoseGroup label="已上传的姿势原图">
          {uploaded.map((item) => (
            <PoseCard
              key={item.referenceAssetId}
              isToolbarItem
              title={item.name}
              src={item.previewUrl}
              status={posePreparationLabel(item.preparationState)}
              press={{
                label: `${item.name}，处理后选择姿势`,
                disabled: isLocked || isOccupied,
                onClickCapture: notePress,
                // The next photo takes the place of a converted one, and costs points too.
                onPress: onFirstClick(() => custom.resumeUploadedPose(item.referenceAssetId)),
              }}
              remove={deletion(item)}
            />
          ))}
        </PoseGroup>
      </div>
      <div className={styles.more}>
        {state.readyCursor && (
          <Button disabled={isLoading || isLoadingMore} onClick={library.loadMoreReadyPoses}>
            加载更多已确认图
          </Button>
        )}
        {state.uploadedCursor && (
          <Button disabled={isLoading || isLoadingMore} onClick={library.loadMoreUploadedPoses}>
            加载更多已上传图
          </Button>
        )}
        {isLoading && <p role="status">正在同步我的姿势…</p>}
        {!isLoading && !dialog?.uploadsError && items.length + tiles.length === 0 && (
          <p>还没有自己的姿势图。上传后会一直保存在账号中。</p>
        )}
      </div>
      {toDelete && (
        <ConfirmDialog
          title="确定从“我的上传”删除这张姿势图？"
          description="已生成的历史任务不受影响。"
          confirmLabel="确认删除"
          danger
          onConfirm={() => {
            setToDelete('');
            void workspace.deleteUploadedPose(toDelete);
          }}
          onCancel={() => setToDelete('')}
        />
      )}
    </div>
  );
}

/** One tab stop, in which the arrow keys move. */
function PoseGroup({ label, children }: { label: string; children: ReactNode[] }) {
  if (children.length === 0) return null;
  return (
    <section aria-label={label}>
      <h4 className={styles.groupHead}>{label}</h4>
      <Toolbar className={styles.group} label={label}>
        {children}
      </Toolbar>
    </section>
  );
}
