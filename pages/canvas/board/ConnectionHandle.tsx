import { Plus } from 'lucide-react';
import type { MouseEvent } from 'react';
import { useSelector } from '../../base/useSelector';
import { Tooltip } from '../../ui/Tooltip';
import { nodeName } from '../document/canvasNodes';
import { connectionsOf } from '../document/connectionsOf';
import { useEditor } from '../editor/useEditor';
import type { PortSide } from '../geometry/boardGeometry';
import styles from './ConnectionHandle.module.css';

interface ConnectionHandleProps {
  nodeId: string;
  side: PortSide;
  /** Also shown as tooltip. */
  label?: string;
}

/** A port on the side of its parent. The board starts a connection when it is pressed. */
export function ConnectionHandle({ nodeId, side, label }: ConnectionHandleProps) {
  const { document, gestures } = useEditor();
  const connected = useSelector(document, (state) =>
    connectionsOf(nodeId, state)
      .map(({ other }) => nodeName(other))
      .join('、'),
  );

  const openMenu = (event: MouseEvent) => {
    const node = document.findNode(nodeId);
    // A click without a pointer comes from Enter or Space.
    if (event.detail === 0 && node) gestures.openPortMenu(node, side);
  };

  return (
    <Tooltip text={label}>
      <button
        type="button"
        className={styles.handle}
        aria-label={label ?? (side === 'left' ? '左侧连接点' : '右侧连接点')}
        aria-description={connected ? `已连接：${connected}` : undefined}
        data-node-id={nodeId}
        data-port={side}
        onClick={openMenu}
      >
        <Plus aria-hidden />
      </button>
    </Tooltip>
  );
}
