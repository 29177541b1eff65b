import { useEffect, useMemo, useRef, useState } from 'react';
import { twoDigits } from '../../../contracts/values/twoDigits';
import type { ApiClient } from '../../api/ApiClient';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { FileChooser } from '../../ui/FileChooser';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { PictureWall } from '../../ui/PictureWall';
import { SegmentedControl } from '../../ui/SegmentedControl';
import { StatusLine } from '../../ui/StatusLine';
import { PoseCard } from '../composer/PoseCard';
import { POSE_FAMILIES } from '../library/poseCategories';
import { listUploadedPoseOriginals } from '../library/poseLibrary';
import { OWN_POSE_PRICE } from '../mannequin/MannequinPreparation';
import { getPoseMannequinRuntime } from '../mannequin/PoseMannequinRuntime';
import { type PosePoolEntry, poseKey } from './assignPoses';
import {
  listPoseLibraryEntries,
  type PoseLibraryEntry,
  type PoseSourceKind,
  sanitizePoseText,
} from './listPoseLibraryEntries';
import { ignoreFailure, PoseConversions } from './PoseConversions';
import styles from './PoseGenerationPage.module.css';

interface PoseLibraryBindDialogProps {
  apiClient: ApiClient;
  boundPool: readonly PosePoolEntry[];
  currentFamily: string;
  /** With the picture of the first pose. */
  onBind: (poses: PosePoolEntry[], family: string, previewUrl: string) => void;
  onClose: () => void;
  onOpenPoseStudio: () => void;
}

interface Listing {
  entries: PoseLibraryEntry[];
  photos: { assetId: string; previewUrl: string }[];
  /** Of the runtime, when it was listed. */
  revision: number;
}

const SOURCES = [
  { value: 'system', label: '自带姿势库' },
  { value: 'custom', label: '自定义姿势库' },
] as const;
const POSE_FAMILY_OPTIONS = [{ value: '', label: '全部姿势' }, ...POSE_FAMILIES];

const assetIdsOf = (entries: readonly PoseLibraryEntry[]) =>
  entries.flatMap(({ pose }) => (pose.source === 'custom' ? pose.assetId : []));

const titleOf = ({ pose: { name } }: PoseLibraryEntry, index: number): string =>
  !name || name.includes('待标注')
    ? `姿势 ${twoDigits(index + 1)}`
    : sanitizePoseText(name, `姿势 ${index + 1}`);

export function PoseLibraryBindDialog({
  apiClient,
  boundPool,
  currentFamily,
  onBind,
  onClose,
  onOpenPoseStudio,
}: PoseLibraryBindDialogProps) {
  const [runtime] = useState(() => getPoseMannequinRuntime(apiClient));
  const snapshot = useSelector(runtime.store);
  const { revision } = snapshot;
  const [source, setSource] = useState<PoseSourceKind>(boundPool[0]?.source ?? 'system');
  const [family, setFamily] = useState(currentFamily);
  // Null selects all.
  const [selection, select] = useState(boundPool.length > 0 ? boundPool.map(poseKey) : null);
  const [listing, setListing] = useState<Listing | 'loading' | 'failed'>('loading');
  const [reloads, reload] = useState(0);
  const chooser = useRef<HTMLInputElement>(null);
  const isCustom = source === 'custom';
  // biome-ignore lint/correctness/useExhaustiveDependencies: a reload or a finished conversion lists again
  useEffect(() => {
    let isLatest = true;
    const isCurrent = () => isLatest && runtime.isCurrent();
    Promise.all([
      listPoseLibraryEntries(apiClient, source, isCurrent),
      isCustom ? listUploadedPoseOriginals(apiClient, isCurrent) : [],
    ])
      .then(([entries, photos]) => isCurrent() && setListing({ entries, photos, revision }))
      .catch(() => isCurrent() && setListing((known) => (typeof known === 'object' ? known : 'failed')));
    return () => {
      isLatest = false;
    };
  }, [apiClient, runtime, source, reloads, revision]);

  const loaded = typeof listing === 'object' ? listing : null;
  useEffect(() => {
    // An earlier listing lacks the photos that were uploaded since, which would count as removed.
    if (!isCustom || loaded?.revision !== revision || snapshot.processing) return;
    runtime.reconcileLibrary(
      assetIdsOf(loaded.entries),
      loaded.photos.map(({ assetId }) => assetId),
    );
  }, [runtime, isCustom, loaded, revision, snapshot.processing]);

  const visible = useMemo(() => {
    const entries = loaded?.entries.filter((entry) => isCustom || !family || entry.family === family) ?? [];
    return entries.map((entry, index) => ({ ...entry, title: titleOf(entry, index) }));
  }, [loaded, isCustom, family]);
  const chosen = visible.filter(({ key }) => selection?.includes(key) ?? true);
  const allChosen = !selection || (visible.length > 0 && chosen.length === visible.length);
  const marked = allChosen ? [] : chosen.map(({ key }) => key);
  const readyIds = assetIdsOf(visible);
  return (
    <Dialog
      title="绑定姿势库"
      description="选择自带或自定义姿势，自动为每套服装分配动作"
      closeLabel="关闭姿势库"
      width={880}
      holdsInput={marked.length > 0}
      onClose={onClose}
      footer={
        <>
          {loaded && (
            <span className={styles.count}>
              {allChosen ? '全部' : '已选'} {chosen.length} 个姿势
            </span>
          )}
          {!allChosen && (
            <Button look="quiet" onClick={() => select(null)}>
              使用全部
            </Button>
          )}
          <Button onClick={onClose}>取消</Button>
          <Button
            look="strong"
            disabled={chosen.length === 0}
            onClick={() =>
              onBind(
                chosen.map(({ pose }) => pose),
                isCustom ? '' : family,
                chosen[0]?.previewUrl ?? '',
              )
            }
          >
            {allChosen ? '使用全部姿势' : '使用所选姿势'}
          </Button>
        </>
      }
    >
      <div className={styles.stack}>
        <div className={styles.row}>
          <div>
            <SegmentedControl
              label="姿势库来源"
              options={SOURCES}
              value={source}
              onChange={(next) => {
                if (next === source) return;
                setSource(next);
                setListing('loading');
                select(null);
              }}
            />
          </div>
          {isCustom ? (
            <>
              <Button look="quiet" onClick={onOpenPoseStudio}>
                前往模特换姿
              </Button>
              <Button disabled={snapshot.processing || !loaded} onClick={() => chooser.current?.click()}>
                上传姿势图片
              </Button>
              <FileChooser
                ref={chooser}
                label="上传自定义姿势图片"
                accept="image/jpeg,image/png,image/avif"
                multiple
                onFiles={(files) => ignoreFailure(runtime.upload(files, readyIds))}
              />
            </>
          ) : (
            <div className={styles.family}>
              <LabeledSelectField
                label="姿势分类"
                aria-label="绑定姿势分类"
                options={POSE_FAMILY_OPTIONS}
                value={family}
                onChange={(next) => {
                  setFamily(next);
                  select(null);
                }}
              />
            </div>
          )}
        </div>
        {isCustom && <p className={styles.note}>{OWN_POSE_PRICE}</p>}
        {isCustom && (
          <StatusLine
            tone={snapshot.processing ? 'working' : 'neutral'}
            message={snapshot.notice && sanitizePoseText(snapshot.notice)}
          />
        )}
        {isCustom && loaded && (
          <h3>
            可使用的姿势 <span className={styles.note}>{visible.length} 个</span>
          </h3>
        )}
        {listing === 'loading' && <StatusLine tone="working" message="正在加载姿势库…" />}
        {listing === 'failed' && (
          <div className={styles.row}>
            <StatusLine tone="error" message="姿势状态暂未加载，请重新加载。" />
            <Button
              onClick={() => {
                setListing('loading');
                reload(reloads + 1);
              }}
            >
              重新加载
            </Button>
          </div>
        )}
        {loaded && visible.length === 0 && (
          <p className={styles.note}>
            {isCustom
              ? '还没有可使用的姿势，请先上传姿势图片。'
              : '这个分类暂时没有可使用的姿势，请选择其他分类。'}
          </p>
        )}
        {visible.length > 0 && (
          <section className={styles.poses} aria-label="姿势库预览">
            <PictureWall
              label="姿势"
              items={visible}
              keyOf={({ key }) => key}
              ratioOf={() => 3 / 4}
              captionHeight={28}
              columnWidth={128}
              maxColumns={6}
              view={`${source} ${family}`}
              hasArrowKeys
            >
              {({ key, title, previewUrl }, _ratio, tabIndex) => {
                const isSelected = marked.includes(key);
                const onPress = () =>
                  select(isSelected ? marked.filter((other) => other !== key) : [...marked, key]);
                return (
                  <PoseCard
                    title={title}
                    src={previewUrl}
                    missingText="暂无原图预览"
                    tabIndex={tabIndex}
                    press={{ label: title, isSelected, disabled: false, onPress }}
                  />
                );
              }}
            </PictureWall>
          </section>
        )}
        {isCustom && loaded && (
          <PoseConversions runtime={runtime} snapshot={snapshot} readyIds={readyIds} photos={loaded.photos} />
        )}
      </div>
    </Dialog>
  );
}
