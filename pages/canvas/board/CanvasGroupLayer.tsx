import { memo, useMemo, useState } from 'react';
import type { CanvasBox, CanvasGroup, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { boxStyle, focusAndSelect, keepFromBoard } from '../cards/boardElements';
import type { LiveBox } from '../editor/createGestures';
import floating from '../editor/floating.module.css';
import { useEditor } from '../editor/useEditor';
import { boundingBox, boxesOverlap, nodeBoxOf } from '../geometry/boardGeometry';
import { MAX_GROUP_TITLE } from '../store/createCanvasGroups';
import styles from './CanvasGroupLayer.module.css';

/** The frames of the groups that reach into the rendered area. They follow their members, not the stored box. */
export const CanvasGroupLayer = memo(function CanvasGroupLayer({ area }: { area: CanvasBox }) {
  const { document, groups: store } = useEditor();
  const groups = useSelector(store, (state) => state.groups);
  const nodes = useSelector(document, (state) => state.nodes, Object.is);
  const [renamingId, setRenamingId] = useState<string | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: findNode reads the current nodes
  const frames = useMemo(
    () =>
      groups.map((group) => {
        const members = group.node_ids.flatMap((id) => document.findNode(id) ?? []);
        return { group, members, box: frameAround(members, null) };
      }),
    [document, groups, nodes],
  );
  return frames.map(
    ({ group, members, box }) =>
      box &&
      (boxesOverlap(box, area) || group.id === renamingId) && (
        <GroupFrame
          key={group.id}
          group={group}
          members={members}
          renaming={group.id === renamingId}
          onRenaming={setRenamingId}
        />
      ),
  );
});

function frameAround(members: readonly CanvasNode[], live: LiveBox | null): CanvasBox | null {
  const box = boundingBox(members.map((node) => (node.id === live?.nodeId ? live.box : nodeBoxOf(node))));
  return box && { x: box.x - 20, y: box.y - 52, width: box.width + 40, height: box.height + 72 };
}

interface GroupFrameProps {
  group: CanvasGroup;
  members: readonly CanvasNode[];
  renaming: boolean;
  onRenaming: (groupId: string | null) => void;
}

const GroupFrame = memo(function GroupFrame({ group, members, renaming, onRenaming }: GroupFrameProps) {
  const { gestures, groups, selection } = useEditor();
  const busy = useSelector(groups, (state) => state.busy);
  const live = useSelector(gestures, ({ live }) =>
    live && group.node_ids.includes(live.nodeId) ? live : null,
  );
  const box = frameAround(members, live);
  if (!box) return null;
  return (
    <div className={styles.frame} style={boxStyle(box)}>
      <div className={styles.toolbar} onPointerDown={keepFromBoard}>
        {renaming ? (
          <RenameForm group={group} busy={busy} onClose={() => onRenaming(null)} />
        ) : (
          <>
            <Button
              look="quiet"
              size="small"
              className={styles.title}
              aria-label={`选择分组：${group.title}`}
              onClick={() => selection.selectMany(members.map(({ id }) => id))}
            >
              <b>{group.title}</b>
            </Button>
            <Button look="quiet" size="small" disabled={busy} onClick={() => onRenaming(group.id)}>
              改名
            </Button>
            <Button
              look="quiet"
              size="small"
              aria-label={`取消分组：${group.title}`}
              tooltip="只取消分组，保留全部节点"
              disabled={busy}
              onClick={() => groups.remove(group.id)}
            >
              取消分组
            </Button>
          </>
        )}
      </div>
    </div>
  );
});

function RenameForm({ group, busy, onClose }: { group: CanvasGroup; busy: boolean; onClose: () => void }) {
  const { groups } = useEditor();
  const [title, setTitle] = useState(group.title);
  return (
    <form
      className={styles.form}
      onSubmit={async (event) => {
        event.preventDefault();
        if (await groups.rename(group.id, title)) onClose();
      }}
    >
      <input
        ref={focusAndSelect}
        className={floating.field}
        aria-label="分组名称"
        maxLength={MAX_GROUP_TITLE}
        value={title}
        onChange={(event) => setTitle(event.currentTarget.value)}
      />
      <Button type="submit" look="quiet" size="small" disabled={busy || !title.trim()}>
        保存
      </Button>
      <Button look="quiet" size="small" disabled={busy} onClick={onClose}>
        取消
      </Button>
    </form>
  );
}
