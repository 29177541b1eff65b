import { folderDialogFailure } from '../../api/selectFolder';
import { useSelector } from '../../base/useSelector';
import { ConfirmDialog } from '../../ui/ConfirmDialog';

export function FolderDialogFailure() {
  const failure = folderDialogFailure();
  const { isShown } = useSelector(failure);
  const close = () => failure.setState({ isShown: false });
  return (
    isShown && (
      <ConfirmDialog
        title="文件夹选择窗口无法打开"
        description="保存目录没有改变。请重启电脑后重试；能输入目录的页面，也可以直接填写完整路径。"
        confirmLabel="我知道了"
        cancelLabel={null}
        onConfirm={close}
        onCancel={close}
      />
    )
  );
}
