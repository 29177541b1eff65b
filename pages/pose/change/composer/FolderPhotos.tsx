import { FolderOpen } from 'lucide-react';
import { memo, useRef, useState } from 'react';
import { POSE_PHOTO_TYPES } from '../../../../contracts/pose/poseAssets';
import { Button } from '../../../ui/Button';
import { ConfirmDialog } from '../../../ui/ConfirmDialog';
import { FileChooser } from '../../../ui/FileChooser';
import { FilePreviewImage } from '../../../ui/FilePreviewImage';
import { Picture } from '../../../ui/Picture';
import type { PoseFormProps } from '../PoseFormProps';
import { canStartNewBatch } from '../store/createPoseFolder';
import { chosenPoseSources } from '../store/poseDraft';
import { jobsToSend } from '../submit/poseFolderBatch';
import { FOLDER_CONCURRENCY } from '../submit/runPoseFolderBatch';
import type { PoseFolderPhoto } from '../submit/scanPoseFolder';
import styles from './PoseComposer.module.css';

const NEW_BATCH_QUESTION = '新建批次会清除本地未提交清单；已受理任务仍会自动同步结果。';
const OPEN_REQUESTS_WARNING = '结果未确认的请求会继续查询，仍可能扣点。';

export function FolderPhotos({ workspace: { folder }, state }: PoseFormProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [isAsking, setAsking] = useState(false);
  const { folderPhotos: photos, plan, busy } = state;
  const poses = chosenPoseSources(state).length;
  const unsent = plan ? jobsToSend(plan) : [];
  const hasOnlyFailed = unsent.every(({ mainTaskId }) => mainTaskId);
  const hasOpenRequests = plan?.jobs.some(({ status }) => status === 'submit_unknown');

  return (
    <section aria-label="选择模特图文件夹" data-field="photo">
      <h2 className={styles.head}>上传模特图</h2>
      <div className={styles.folder}>
        <div className={styles.row}>
          <Button icon={FolderOpen} disabled={busy} onClick={() => chooser.current?.click()}>
            选择文件夹
          </Button>
          {canStartNewBatch(state) && <Button onClick={() => setAsking(true)}>新建批次</Button>}
        </div>
        {photos.length > 0 && (
          <>
            <PhotoStrip photos={photos} />
            <p>
              {photos.length} 张模特图 × {poses} 个姿势 = {photos.length * poses} 个独立任务，最多{' '}
              {FOLDER_CONCURRENCY} 个并发
            </p>
          </>
        )}
        {photos.length === 0 && unsent.length > 0 && (
          <p>请选择上次使用的文件夹以{hasOnlyFailed ? '重新生成失败的图片' : '继续未提交的任务'}</p>
        )}
      </div>
      <FileChooser
        ref={chooser}
        folder
        accept={['.jpg', '.jpeg', '.png', '.avif', ...POSE_PHOTO_TYPES].join()}
        onFiles={folder.readPoseFolder}
      />
      {isAsking && (
        <ConfirmDialog
          title="新建批次"
          description={`${NEW_BATCH_QUESTION}${hasOpenRequests ? OPEN_REQUESTS_WARNING : ''}确定继续？`}
          confirmLabel="确认新建"
          onConfirm={() => {
            setAsking(false);
            folder.startNewPoseBatch();
          }}
          onCancel={() => setAsking(false)}
        />
      )}
    </section>
  );
}

const PhotoStrip = memo(function PhotoStrip({ photos }: { photos: readonly PoseFolderPhoto[] }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
    <ul className={styles.strip} aria-label="文件夹模特图预览" tabIndex={0}>
      {photos.map(({ key, path, name, file }) => (
        <li key={key} title={path}>
          <Picture alt="" ratio="3 / 4" className={styles.filePicture}>
            <FilePreviewImage file={file} alt="" />
          </Picture>
          <span>{name}</span>
        </li>
      ))}
    </ul>
  );
});
