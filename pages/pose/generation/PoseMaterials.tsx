import { useEffect, useRef, useState } from 'react';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { MediaSourcePicker } from '../../library/MediaSourcePicker';
import { FileChooser } from '../../ui/FileChooser';
import { GarmentRows } from '../composer/GarmentRows';
import { ReferenceSlot, ReferenceSlots } from '../composer/ReferenceSlots';
import { materialTitle } from '../imageMaterials';
import { poseKey } from './assignPoses';
import { listPoseLibraryEntries } from './listPoseLibraryEntries';
import { PoseLibraryBindDialog } from './PoseLibraryBindDialog';
import type { MaterialKind } from './placeMaterial';
import { layoutOf, type NamedAsset } from './poseGenerationDraft';
import { ReferenceLayoutEditor } from './ReferenceLayoutEditor';
import type { PoseFormProps } from './usePoseGenerationView';

const ACCEPT = 'image/jpeg,image/png,image/webp,image/avif';
const CHOOSERS = [
  ['model', '上传模特图'],
  ['garment', '上传服装图'],
  ['background', '上传背景图'],
  ['extra', '上传补充参考图'],
] as const;

const takesSeveral = (kind: MaterialKind) => kind === 'garment' || kind === 'extra';

/** The pictures of a batch: model, garments, poses, background and further references. */
export function PoseMaterials({
  workspace,
  view,
  onOpenPoseStudio,
}: PoseFormProps & { onOpenPoseStudio: () => void }) {
  const { draft, assets, locked } = view;
  const { model, garments, background, pool } = draft;
  const { apiClient } = workspace.options;
  const [picking, pick] = useState<MaterialKind | 'pose' | null>(null);
  const [family, setFamily] = useState('');
  const [previews, setPreviews] = useState<Record<string, string>>({});
  const choosers = useRef<Partial<Record<MaterialKind, HTMLInputElement | null>>>({});
  const [firstPose] = pool;
  const isPreviewKnown = firstPose !== undefined && poseKey(firstPose) in previews;
  useEffect(() => {
    if (!firstPose || isPreviewKnown) return;
    // The slot works without its preview.
    listPoseLibraryEntries(apiClient, firstPose.source ?? 'system', makeScopeGuard()).then(
      (entries) =>
        setPreviews((known) => ({
          ...known,
          ...Object.fromEntries(entries.map(({ key, previewUrl }) => [key, previewUrl])),
        })),
      () => {},
    );
  }, [apiClient, firstPose, isPreviewKnown]);

  const keys = layoutOf(draft).map(({ key }) => key);
  if (!background) keys.push('background');
  const previewOf = (item?: NamedAsset | null) => assets.get(item?.assetId ?? '')?.thumbnailUrl ?? '';
  const remove = (kind: 'model' | 'background', label: string) =>
    draft[kind] ? { label, onPress: () => workspace.clearSlot(kind) } : undefined;
  const slots = [
    {
      kind: 'model',
      name: '模特',
      label: model ? '替换模特图' : '上传模特图',
      src: previewOf(model),
      note: model ? materialTitle(model.name) : '选择模特',
      remove: remove('model', '移除模特图'),
    },
    {
      kind: 'garment',
      name: '服装',
      label: garments[0] ? '添加服装图' : '上传服装图',
      src: previewOf(garments[0]),
      note: garments[0] ? `${garments.length} 款 · 可继续添加` : '可批量添加',
    },
    {
      kind: 'pose',
      name: '姿势',
      label: firstPose ? '更换姿势' : '绑定姿势库',
      src: firstPose && previews[poseKey(firstPose)],
      note: firstPose ? `已选 ${pool.length} 个` : '从姿势库选择',
    },
    {
      kind: 'background',
      name: '背景',
      label: background ? '更换背景图' : '选择背景图',
      src: previewOf(background),
      note: background ? (previewOf(background) ? materialTitle(background.name) : '需要重新选择') : '选填',
      remove: remove('background', '移除背景图'),
    },
  ] as const;
  const importFiles = (kind: MaterialKind) => (files: File[]) =>
    void workspace.importFiles(kind, takesSeveral(kind) ? files : files.slice(0, 1));
  return (
    <>
      <ReferenceSlots label="参考图片选择">
        {[...slots]
          .sort((a, b) => keys.indexOf(a.kind) - keys.indexOf(b.kind))
          .map(({ kind, name, src, ...slot }) => (
            <ReferenceSlot
              key={kind}
              {...slot}
              field={kind}
              caption={`图${keys.indexOf(kind) + 1} · ${name}`}
              picture={src ? { src, alt: '' } : undefined}
              disabled={locked}
              onPress={() => pick(kind)}
              onFiles={kind === 'pose' ? undefined : importFiles(kind)}
            />
          ))}
      </ReferenceSlots>
      <GarmentRows
        page="pose_generation"
        garments={garments.map((garment) => ({
          id: garment.assetId,
          name: garment.name,
          previewUrl: previewOf(garment),
          quantity: garment.count,
        }))}
        disabled={locked}
        onQuantity={workspace.setGarmentCount}
        onAllQuantities={workspace.setAllGarmentCounts}
        onRemove={workspace.removeGarment}
      />
      <ReferenceLayoutEditor workspace={workspace} view={view} onAdd={() => pick('extra')} />
      {CHOOSERS.map(([kind, label]) => (
        <FileChooser
          key={kind}
          ref={(input) => {
            choosers.current[kind] = input;
          }}
          label={label}
          accept={ACCEPT}
          multiple={takesSeveral(kind)}
          onFiles={importFiles(kind)}
        />
      ))}
      {picking === 'pose' && !locked && (
        <PoseLibraryBindDialog
          apiClient={apiClient}
          boundPool={pool}
          currentFamily={family}
          onClose={() => pick(null)}
          onBind={(poses, chosenFamily, previewUrl) => {
            setFamily(chosenFamily);
            if (poses[0]) setPreviews({ ...previews, [poseKey(poses[0])]: previewUrl });
            workspace.setPosePool(poses);
            pick(null);
          }}
          onOpenPoseStudio={() => {
            pick(null);
            onOpenPoseStudio();
          }}
        />
      )}
      {picking && picking !== 'pose' && !locked && (
        <MediaSourcePicker
          accept={ACCEPT}
          multiple={takesSeveral(picking)}
          onClose={() => pick(null)}
          onComputer={() => choosers.current[picking]?.click()}
          onFiles={importFiles(picking)}
          onAssets={(items) => workspace.addLibraryAssets(picking, items)}
        />
      )}
    </>
  );
}
