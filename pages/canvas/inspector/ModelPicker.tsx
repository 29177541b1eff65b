import { type RefObject, useState } from 'react';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { Popover } from '../../ui/Popover';
import { Ring } from '../../ui/Ring';
import { isVisualNode } from '../document/canvasNodes';
import { useEditor } from '../editor/useEditor';
import { ModelList } from './ModelList';
import styles from './ModelList.module.css';
import type { SelectedNode } from './useSelectedNode';

interface ModelPickerProps {
  selected: SelectedNode;
  /** The list opens under this element. */
  anchor: RefObject<HTMLElement | null>;
  onOpen(): void;
}

const CATEGORY_TITLES = { markdown: '文本模型', image: '图片模型', video: '视频模型' };

const categoryTitle = (node: CanvasNode): string =>
  CATEGORY_TITLES[isVisualNode(node) ? node.type : 'markdown'];

/** The toolbar's button "模型" and its list of the node's models. */
export function ModelPicker({ selected: { request, pickModel }, anchor, onOpen }: ModelPickerProps) {
  const { document } = useEditor();
  const { isLoaded, error } = useSelector(document, (state) => ({
    isLoaded: state.models !== null,
    error: state.modelsError,
  }));
  const [isOpen, setOpen] = useState(false);
  const title = categoryTitle(request.node);
  return (
    <Popover
      trigger={
        <Button look="quiet" size="small">
          模型
        </Button>
      }
      label={title}
      anchor={anchor}
      align="center"
      className={styles.panel}
      open={isOpen}
      onOpenChange={(open) => {
        setOpen(open);
        if (open) onOpen();
      }}
    >
      <p className={styles.title}>{title}</p>
      {!isLoaded && !error && (
        <p className={styles.message}>
          <Ring />
          正在加载模型…
        </p>
      )}
      {(error || (isLoaded && request.models.length === 0)) && (
        <p className={styles.message}>{error || '该分类暂无可用模型'}</p>
      )}
      <ModelList
        models={request.models}
        currentKey={request.model?.key}
        onPick={(key) => {
          pickModel(key);
          setOpen(false);
        }}
      />
    </Popover>
  );
}
