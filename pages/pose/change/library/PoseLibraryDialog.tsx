import { Upload, X } from 'lucide-react';
import { useState } from 'react';
import { useShown } from '../../../base/shown';
import { useSelector } from '../../../base/useSelector';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { StatusLine } from '../../../ui/StatusLine';
import { Tabs } from '../../../ui/Tabs';
import type { PoseSelecting } from '../../composer/PoseCard';
import { MAX_POSE_UPLOADS } from '../../mannequin/uploadPoseImages';
import type { PoseFormProps } from '../PoseFormProps';
import { poseSelectionBlocker } from '../store/createPoseLibrary';
import type { PoseWorkspace } from '../store/createPoseWorkspace';
import { MAX_POSE_SELECTION } from '../submit/poseSources';
import { FeaturedPoses } from './FeaturedPoses';
import { OwnPoses } from './OwnPoses';
import styles from './PoseLibraryDialog.module.css';
import { mergeUploadedAndReadyPoses, NO_POSE_FILTER, selectedPose } from './poseLibraryView';

/** Picks the poses of image mode; in smart mode it only shows what can be drawn. */
export function PoseLibraryDialog({ workspace }: { workspace: PoseWorkspace }) {
  const isOpen = useSelector(workspace, ({ dialog }) => dialog !== null);
  return isOpen && <OpenLibrary workspace={workspace} />;
}

function OpenLibrary({ workspace }: { workspace: PoseWorkspace }) {
  const state = useSelector(workspace);
  // Its message can lead to the recharge page.
  const shown = useShown();
  const { dialog, mode, busy, message, templates } = state;
  const [tab, setTab] = useState(mode === 'smart' && state.smartSource === 'mine' ? 'mine' : 'featured');
  const [filter, setFilter] = useState(NO_POSE_FILTER);
  const [error, setError] = useState('');
  if (!dialog) return null;

  const toggle = (key: string) =>
    setError(workspace.library.togglePoseSelection(key) ? '' : '一次最多选择 10 张姿势图');
  const selecting = mode === 'image' ? { keys: dialog.selection, disabled: busy, toggle } : undefined;
  const upload = (files: File[]) => {
    const isTooMany = files.length > MAX_POSE_UPLOADS;
    setError(isTooMany ? '一次最多上传 10 张姿势图' : '');
    if (!isTooMany) void workspace.custom.uploadCustomPoses(files);
  };
  const items = mergeUploadedAndReadyPoses(state);
  const isListed = (assetId?: string) => items.some(({ referenceAssetId }) => referenceAssetId === assetId);
  const ownCount =
    items.length + state.localUploads.filter((tile) => !isListed(tile.referenceAssetId)).length;
  const counted = (label: string, count: number) => (
    <>
      {label} <small>{count}</small>
    </>
  );

  return (
    <Dialog
      title="姿势库"
      open={shown}
      width={1120}
      className={styles.dialog}
      closeLabel={busy ? '返回（上传继续）' : '关闭姿势库'}
      holdsInput={mode === 'image' && dialog.selection !== state.selection}
      onClose={() => workspace.library.closePoseLibrary(false)}
      footer={<LibraryFooter workspace={workspace} state={state} selecting={selecting} error={error} />}
    >
      <div className={styles.content}>
        <Tabs
          label="姿势库分类"
          tabs={[
            { value: 'featured', label: counted('精选', templates.length) },
            { value: 'mine', label: counted('我的上传', ownCount) },
          ]}
          value={tab}
          onChange={setTab}
        >
          <StatusLine message={message} />
          {busy && <StatusLine message="姿势正在处理，完成后自动显示" tone="working" />}
          {tab === 'featured' ? (
            <FeaturedPoses
              templates={templates}
              isLoading={dialog.isLoadingTemplates}
              error={dialog.templatesError}
              filter={filter}
              onFilterChange={setFilter}
              selecting={selecting}
            />
          ) : (
            <OwnPoses
              workspace={workspace}
              state={state}
              items={items}
              selecting={selecting}
              onUpload={upload}
            />
          )}
        </Tabs>
        {tab === 'featured' && (
          <Button
            look="quiet"
            size="small"
            icon={Upload}
            className={styles.toUpload}
            onClick={() => setTab('mine')}
          >
            上传自定义姿势
          </Button>
        )}
      </div>
    </Dialog>
  );
}

function LibraryFooter({
  workspace,
  state,
  selecting,
  error,
}: PoseFormProps & { selecting?: PoseSelecting; error: string }) {
  const { closePoseLibrary } = workspace.library;
  const blocker = poseSelectionBlocker(state);
  const problems = (
    <>
      <span role="alert" className={styles.error}>
        {error}
      </span>
      <span role="status" className={styles.blocker}>
        {blocker}
      </span>
    </>
  );
  if (!selecting) {
    return (
      <div className={styles.footer}>
        <p className={styles.summary}>生成前会检查全部姿势，再随机抽取不同素材。{problems}</p>
        <Button look="strong" onClick={() => closePoseLibrary(false)}>
          完成
        </Button>
      </div>
    );
  }
  return (
    <div className={styles.footer}>
      <div>
        <p className={styles.summary}>
          <b>
            已选 {selecting.keys.length}/{MAX_POSE_SELECTION}
          </b>
          按选择顺序分别生成{problems}
        </p>
        <ul className={styles.chips} aria-label="已选姿势">
          {selecting.keys.map((key, index) => {
            const { title } = selectedPose(state, key, index);
            return (
              <li key={key}>
                <b>{index + 1}</b> <span>{title}</span> <X aria-hidden />
                <button
                  type="button"
                  aria-label={`移除已选姿势 ${title}`}
                  disabled={state.busy}
                  onClick={() => selecting.toggle(key)}
                />
              </li>
            );
          })}
        </ul>
      </div>
      <Button onClick={() => closePoseLibrary(false)}>{state.busy ? '返回（上传继续）' : '取消'}</Button>
      <Button look="strong" disabled={state.busy || blocker} onClick={() => closePoseLibrary(true)}>
        确认选择
      </Button>
    </div>
  );
}
