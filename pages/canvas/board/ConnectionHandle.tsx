import { Plus } from 'lucide-react';
import type { MouseEvent } from 'react';
import { Tooltip } from '../../ui/Tooltip';
import { useEditor } from '../editor/useEditor';
import { nodeBoxOf, type PortSide, portPoint, worldToScreen } from './boardGeometry';
import styles from './ConnectionHandle.module.css';

interface ConnectionHandleProps {
  nodeId: string;
  side: PortSide;
  /** Also shown as tooltip. */
  label?: string;
}

const KEYBOARD_CONNECTION_LENGTH = 156;

/** A port on the side of its parent. The board starts a connection when it is pressed. */
export function ConnectionHandle({ nodeId, side, label }: ConnectionHandleProps) {
  const { document, gestures, view } = useEditor();

  /** Enter and Space drop a connection just beside the port. */
  const connectByKeyboard = (event: MouseEvent) => {
    const node = document.findNode(nodeId);
    if (event.detail > 0 || !node) return;
    const start = portPoint(nodeBoxOf(node), side);
    const x = start.x + (side === 'left' ? -1 : 1) * KEYBOARD_CONNECTION_LENGTH;
    gestures.dropConnection(nodeId, start, worldToScreen({ x, y: start.y }, view.viewport()));
  };

  return (
    <Tooltip text={label}>
      <button
        type="button"
        className={styles.handle}
        aria-label={label ?? (side === 'left' ? '左侧连接点' : '右侧连接点')}
        data-node-id={nodeId}
        data-port={side}
        onClick={connectByKeyboard}
      >
        <Plus aria-hidden />
      </button>
    </Tooltip>
  );
}
