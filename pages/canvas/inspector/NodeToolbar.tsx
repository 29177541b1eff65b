import { Bookmark, Copy, Download, FolderDown, Maximize2, Play, Trash2 } from 'lucide-react';
import { type MouseEvent, type ReactNode, useState } from 'react';
import { notePress } from '../../base/pressSeries';
import { useSelector } from '../../base/useSelector';
import { settledPrice } from '../../forms/price/Price';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { IconButton } from '../../ui/IconButton';
import { onFirstClick } from '../../ui/onFirstClick';
import { deleteNodes } from '../commands/deleteNodes';
import { duplicateNode } from '../commands/duplicateNode';
import { isVideoNode } from '../document/canvasNodes';
import { canvasErrorMessage } from '../document/canvasProtocol';
import floating from '../editor/floating.module.css';
import { useEditor } from '../editor/useEditor';
import { MediaPreviewDialog } from '../media/MediaPreviewDialog';
import { nodeAssetRecord, nodeDownloadRecord } from '../media/nodeMedia';
import styles from './NodeToolbar.module.css';
import type { RunPhase, SelectedNode } from './useSelectedNode';
import { VideoActions, type VideoActionsProps } from './VideoActions';

interface NodeToolbarProps extends VideoActionsProps {
  /** The button "模型" with its list. */
  modelPicker: ReactNode;
}

export function NodeToolbar({ selected, modelPicker, ...videoProps }: NodeToolbarProps) {
  const editor = useEditor();
  const { media } = editor;
  const { node } = selected.request;
  const [isPreviewOpen, setPreviewOpen] = useState(false);
  const asset = nodeAssetRecord(node);
  const isSaving = useSelector(media, (state) => state.saving);
  const isMediaBlocked = !asset || isSaving;

  return (
    <fieldset
      className={classNames(floating.pill, styles.toolbar)}
      aria-label="节点工具栏"
      data-node-id={node.id}
      data-one-stop
      onMouseDown={keepFocusOnSecondClick}
    >
      <RunControl selected={selected} />
      {modelPicker}
      {isVideoNode(node) && (
        <>
          <span className={floating.divider} />
          <VideoActions selected={selected} {...videoProps} />
        </>
      )}
      <span className={floating.divider} />
      <IconButton
        size="small"
        icon={Copy}
        label="复制节点"
        onClick={onFirstClick(() => duplicateNode(editor, node.id))}
      />
      <IconButton
        size="small"
        icon={Trash2}
        label="删除节点"
        danger
        onClick={onFirstClick(() => deleteNodes(editor, [node.id]))}
      />
      <span className={floating.divider} />
      <IconButton
        size="small"
        icon={Download}
        label="下载产出"
        disabled={!nodeDownloadRecord(node) || isSaving}
        onClick={() => void media.saveNodesMedia([node], 'download')}
      />
      <IconButton
        size="small"
        icon={FolderDown}
        label="保存到资产库"
        disabled={isMediaBlocked}
        onClick={() => void media.saveNodesMedia([node], 'library')}
      />
      <CoverButton nodeId={node.id} isMediaBlocked={isMediaBlocked} />
      <IconButton
        size="small"
        icon={Maximize2}
        label="预览"
        disabled={isMediaBlocked}
        onClick={() => setPreviewOpen(true)}
      />
      {isPreviewOpen && asset && (
        <MediaPreviewDialog url={asset.previewUrl} kind={asset.kind} onClose={() => setPreviewOpen(false)} />
      )}
    </fieldset>
  );
}

/** The first click may have moved the tools: the second one of a double click gives the focus to none of them. */
function keepFocusOnSecondClick(event: MouseEvent<HTMLElement>): void {
  const isInToolbar = event.currentTarget.contains(event.target as Node);
  if (isInToolbar && event.detail > 1) event.preventDefault();
}

const RUN_OBSTACLES: Record<RunPhase, string> = {
  idle: '请先连接上游节点或填写提示词',
  submitting: '处理中，已受理的任务暂不支持停止',
  // The inspector may offer to stop it.
  running: '处理中，请稍候',
  recovering: '处理中，请稍候',
};

function RunControl({ selected: { phase, canRun, run } }: { selected: SelectedNode }) {
  // The button stays while the node runs, and with it the focus.
  return (
    <Button
      look="quiet"
      size="small"
      icon={Play}
      className={canRun ? styles.run : undefined}
      tooltip={`运行这个节点，${settledPrice.note}`}
      disabled={!canRun && RUN_OBSTACLES[phase]}
      busy={phase !== 'idle'}
      busyText="处理中"
      onClickCapture={notePress}
      // A run that ends at once frees the button for another click.
      onClick={onFirstClick(run)}
    >
      运行
    </Button>
  );
}

function CoverButton({ nodeId, isMediaBlocked }: { nodeId: string; isMediaBlocked: boolean }) {
  const { document, notify } = useEditor();
  const isCover = useSelector(document, ({ workspace }) => workspace?.cover_node_id === nodeId);
  const [isSetting, setSetting] = useState(false);

  async function setCoverNode(): Promise<void> {
    setSetting(true);
    try {
      if (await document.setCover(nodeId)) notify('已设为画布封面');
    } catch (error) {
      notify(canvasErrorMessage(error, '设置封面失败'));
    }
    setSetting(false);
  }

  return (
    <IconButton
      size="small"
      icon={Bookmark}
      label="设为画布封面"
      aria-pressed={isCover}
      disabled={(isCover && '当前画布封面') || (isSetting && '设置中') || isMediaBlocked}
      onClick={setCoverNode}
    />
  );
}
