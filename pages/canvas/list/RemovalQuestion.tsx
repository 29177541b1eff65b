import { useSelector } from '../../base/useSelector';
import { ConfirmDialog } from '../../ui/ConfirmDialog';
import { type CanvasListStore, UNTITLED_CANVAS } from './createCanvasList';

/** Asks before a canvas is deleted, from the list or from its editor. */
export function RemovalQuestion({ list }: { list: CanvasListStore }) {
  const pendingDelete = useSelector(list, (state) => state.pendingDelete);
  if (!pendingDelete) return null;
  return (
    <ConfirmDialog
      title="确定删除这个画布吗？"
      description={`“${pendingDelete.title || UNTITLED_CANVAS}”和其中的全部图片、视频会从云端删除，无法恢复。`}
      confirmLabel="确认删除"
      danger
      onConfirm={() => list.remove(pendingDelete.id)}
      onCancel={list.keep}
    />
  );
}
