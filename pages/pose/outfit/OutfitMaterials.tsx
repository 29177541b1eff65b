/*
 * Shows the face, garment and base photo slots and keeps track of which dialog is open over them.
 * A press on a slot opens the source picker for its kind, except that the base photo slot opens
 * the management dialog once it has photos; from there the picker or the mask editor can follow.
 * Files and library assets go straight to the workspace, so the only state here is about dialogs.
 * The picker reaches the computer's files by clicking one of the file inputs rendered below, one
 * for each kind.
 */
import { useEffect, useRef, useState } from 'react';
import { MediaSourcePicker } from '../../library/MediaSourcePicker';
import { FileChooser } from '../../ui/FileChooser';
import { ReferenceSlot, ReferenceSlots } from '../composer/ReferenceSlots';
import { BasePhotosDialog } from './BasePhotosDialog';
import { FaceMaskEditorDialog } from './FaceMaskEditorDialog';
import { type MaterialKind, maskedBase, type OutfitState } from './OutfitState';
import type { OutfitWorkspace } from './OutfitWorkspace';

interface OutfitMaterialsProps {
  workspace: OutfitWorkspace;
  state: OutfitState;
  busy: boolean;
}

const ACCEPTED_IMAGES = 'image/jpeg,image/png,image/webp';
/**
 * `as const` keeps the kinds as literals, so they can index the refs and be passed to `addFiles`.
 * The order matters only for rendering.
 */
const CHOOSERS = [
  ['face', '本地选择指定脸'],
  ['garment', '本地批量添加衣服'],
  ['model', '本地批量添加模特'],
] as const;

const countNote = ({ length }: readonly unknown[]) => (length > 0 ? `已选 ${length} 张` : '批量添加');

/** The three reference slots, and the dialogs that they open. */
export function OutfitMaterials({ workspace, state, busy }: OutfitMaterialsProps) {
  const { face, missingFace, garments, models } = state;
  const [picking, setPicking] = useState<MaterialKind | null>(null);
  const [isManaging, setManaging] = useState(false);
  // `src` is an object URL made for one opening of the editor, and this component has to release
  // it.
  const [editing, setEditing] = useState<{ id: string; src: string } | null>(null);
  // Partial and nullable, because an input is absent before it mounts and React passes null when
  // it unmounts.
  const choosers = useRef<Partial<Record<MaterialKind, HTMLInputElement | null>>>({});
  // The cleanup sees the `editing` of its own render, so the old URL is revoked when the editor
  // closes, when another photo is opened and when this component unmounts. Without it the browser
  // would hold the file until the page is left.
  useEffect(() => () => void (editing && URL.revokeObjectURL(editing.src)), [editing]);

  // A face that has left the library still fills the slot, without a picture, so that the user can
  // remove or replace it.
  const shownFace = face ?? missingFace;
  const editMask = async (id: string) => {
    // The boxes are drawn on the unmasked file, since a mosaic would hide the faces to be framed.
    // If no file comes back, the editor stays closed.
    const file = await workspace.originalBase(id);
    if (file) setEditing({ id, src: URL.createObjectURL(file) });
  };

  return (
    <>
      <ReferenceSlots label="换装参考图">
        <ReferenceSlot
          field="face"
          caption="图一 · 指定模特"
          label={shownFace ? '更换指定模特' : '添加指定模特'}
          note={face ? '更换' : missingFace ? '请重新选择' : '选填'}
          picture={face ? { src: face.asset.thumbnailUrl, alt: '指定模特', title: face.name } : undefined}
          disabled={busy}
          onPress={() => setPicking('face')}
          onFiles={(files) => workspace.addFiles('face', files)}
          remove={
            shownFace
              ? { label: '移除指定模特', onPress: () => workspace.removeMaterial('face', shownFace.id) }
              : undefined
          }
        />
        <ReferenceSlot
          field="garment"
          caption="图二 · 服装"
          label="添加衣服"
          note={countNote(garments)}
          picture={garments[0] && { src: garments[0].asset.thumbnailUrl, alt: '' }}
          disabled={busy}
          onPress={() => setPicking('garment')}
          onFiles={(files) => workspace.addFiles('garment', files)}
        />
        <ReferenceSlot
          field="model"
          caption="图三 · 底图"
          label={models.length > 0 ? '管理换装底图' : '添加换装底图'}
          note={countNote(models)}
          picture={models[0] && { src: models[0].asset.thumbnailUrl, alt: '' }}
          disabled={busy}
          onPress={() => (models.length > 0 ? setManaging(true) : setPicking('model'))}
          onFiles={(files) => workspace.addFiles('model', files)}
        />
      </ReferenceSlots>
      {CHOOSERS.map(([kind, label]) => (
        <FileChooser
          key={kind}
          ref={(input) => {
            // Kept by kind, so that the picker's computer option clicks the input of the kind it
            // was opened for.
            choosers.current[kind] = input;
          }}
          label={label}
          accept={ACCEPTED_IMAGES}
          multiple={kind !== 'face'}
          onFiles={(files) => workspace.addFiles(kind, files)}
        />
      ))}
      {picking && !busy && (
        <MediaSourcePicker
          accept={ACCEPTED_IMAGES}
          multiple={picking !== 'face'}
          onComputer={() => choosers.current[picking]?.click()}
          onFiles={(files) => workspace.addFiles(picking, files)}
          onAssets={(assets) => workspace.addAssets(picking, assets)}
          onClose={() => setPicking(null)}
        />
      )}
      {isManaging && (
        <BasePhotosDialog
          state={state}
          disabled={busy}
          onAdd={() => setPicking('model')}
          onRemove={(id) => workspace.removeMaterial('model', id)}
          onEditMask={editMask}
          onClose={() => setManaging(false)}
        />
      )}
      {face && editing && (
        <FaceMaskEditorDialog
          src={editing.src}
          initial={maskedBase(state, editing.id)?.boxes ?? []}
          onApply={(boxes) => workspace.applyFaceBoxes(editing.id, boxes)}
          onClose={() => setEditing(null)}
        />
      )}
    </>
  );
}
