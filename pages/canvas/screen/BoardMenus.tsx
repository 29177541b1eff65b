import { ClipboardList, Copy, Trash2 } from 'lucide-react';
import type { CanvasNode, CanvasPoint } from '../../../contracts/canvas/CanvasDocument';
import { announce } from '../../base/announce';
import { useSelector } from '../../base/useSelector';
import { Menu, type MenuEntry } from '../../ui/Menu';
import { NODE_KIND_ICONS, nodeKindIcon } from '../cards/nodeKindIcon';
import { copyNodeInfo } from '../commands/copyNodeInfo';
import { deleteNodes } from '../commands/deleteNodes';
import { duplicateNode } from '../commands/duplicateNode';
import { type InsertKind, insertNode } from '../commands/insertNode';
import { nodeName } from '../document/canvasNodes';
import { connectionsOf } from '../document/connectionsOf';
import type { Editor } from '../editor/createEditor';
import { type InsertPoint, pendingInsertPoint } from '../editor/editorState';
import { useEditor } from '../editor/useEditor';
import styles from './BoardMenus.module.css';

const INSERT_NODE_KINDS: readonly { kind: InsertKind; label: string }[] = [
  { kind: 'markdown', label: '文本' },
  { kind: 'image', label: '图片' },
  { kind: 'video', label: '视频' },
  { kind: 'audio', label: '音频' },
];

export const insertEntries = (editor: Editor, at: InsertPoint | null): MenuEntry[] =>
  INSERT_NODE_KINDS.map(({ kind, label }) => ({
    label,
    icon: NODE_KIND_ICONS[kind],
    onSelect: () => insertNode(editor, kind, at),
  }));

const MOST_LISTED = 30;

/** The nearest cards to connect with, and the connections that can be removed. */
function connectionEntries({ document, history }: Editor, sourceId: string): MenuEntry[] {
  const source = document.findNode(sourceId);
  if (!source) return [];
  const { nodes } = document.getState();
  const connections = connectionsOf(sourceId, document.getState());
  const connectedIds = connections.map(({ other }) => other.id);
  const distance = ({ position: { x, y } }: CanvasNode) =>
    Math.hypot(x - source.position.x, y - source.position.y);
  const free = nodes
    .filter((node) => node !== source && !connectedIds.includes(node.id))
    .sort((a, b) => distance(a) - distance(b))
    .slice(0, MOST_LISTED);

  const counts = new Map<string, number>();
  function entry(label: string, node: CanvasNode, change: () => unknown): MenuEntry {
    const name = `${label}：${nodeName(node)}`;
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    return {
      label: count > 1 ? `${name}（${count}）` : name,
      icon: nodeKindIcon(node),
      onSelect() {
        void change();
        announce(`已${name}`);
      },
    };
  }
  const groups = [
    free.map((node) => entry('连接到', node, () => history.connect(sourceId, node.id))),
    connections.map(({ edge, other }) => entry('断开', other, () => history.disconnect(edge.id))),
  ];
  return groups.flatMap((group) => (group.length > 0 ? ['separator' as const, ...group] : []));
}

/** Opens where a connection was dropped on the empty board, or beside a port. */
export function InsertMenuAtPoint() {
  const editor = useEditor();
  const at = useSelector(editor.state, pendingInsertPoint);
  const size = useSelector(editor.view, (state) => state.size);
  if (!at) return null;
  const point = {
    x: Math.max(8, Math.min(at.screen.x, size.width - 196)),
    y: Math.max(8, Math.min(at.screen.y, size.height - 268)),
  };
  const entries = at.port ? connectionEntries(editor, at.sourceNodeId) : [];
  return (
    <MenuAtPoint
      label="添加节点"
      titled
      point={point}
      entries={[...insertEntries(editor, at), ...entries]}
      onClose={() =>
        editor.state.setState({ insertMenu: null, focusedNodeId: at.sourceNodeId, focusedPort: at.port })
      }
    />
  );
}

export function NodeContextMenu() {
  const editor = useEditor();
  const { state } = editor;
  const menu = useSelector(state, (current) => current.contextMenu);
  if (!menu) return null;
  const { nodeId, screen } = menu;
  const entries = [
    { label: '创建副本', icon: Copy, onSelect: () => duplicateNode(editor, nodeId) },
    { label: '复制节点信息', icon: ClipboardList, onSelect: () => copyNodeInfo(editor, nodeId) },
    { label: '删除', icon: Trash2, danger: true, onSelect: () => deleteNodes(editor, [nodeId]) },
  ];
  return (
    <>
      <div className={styles.cover} />
      <MenuAtPoint
        label="节点操作"
        point={screen}
        entries={entries}
        onClose={() => state.setState({ contextMenu: null, focusedNodeId: nodeId })}
      />
    </>
  );
}

interface MenuAtPointProps {
  label: string;
  /** Shows the label as the menu's heading. */
  titled?: boolean;
  point: CanvasPoint;
  entries: readonly MenuEntry[];
  onClose: () => void;
}

function MenuAtPoint({ label, titled, point, entries, onClose }: MenuAtPointProps) {
  const style = { left: point.x, top: point.y };
  return (
    <Menu
      key={`${point.x},${point.y}`}
      open
      onOpenChange={onClose}
      title={titled ? label : undefined}
      trigger={
        <button type="button" className={styles.point} style={style} aria-label={label} tabIndex={-1} />
      }
      entries={entries}
    />
  );
}
