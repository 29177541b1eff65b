import {
  CircleQuestionMark,
  Clapperboard,
  FolderUp,
  Hand,
  History,
  LayoutTemplate,
  type LucideIcon,
  MousePointer2,
  Plus,
  Upload,
} from 'lucide-react';
import type { ComponentProps } from 'react';
import { useSelector } from '../../base/useSelector';
import { classNames } from '../../ui/classNames';
import { Menu } from '../../ui/Menu';
import { Tooltip } from '../../ui/Tooltip';
import { insertNode } from '../commands/insertNode';
import type { Editor } from '../editor/createEditor';
import type { BoardTool } from '../editor/editorState';
import { useEditor } from '../editor/useEditor';
import { useRailPanel } from '../editor/useRailPanel';
import { insertEntries } from './BoardMenus';
import styles from './Rail.module.css';

/** The tools at the left edge of the board. */
export function Rail() {
  const editor = useEditor();
  const { state } = editor;
  const [tool, insertMenu] = useSelector(state, (current) => [current.tool, current.insertMenu] as const);
  const { panel, toggle } = useRailPanel();
  const toolButton = (name: BoardTool) => ({
    'aria-pressed': tool === name,
    onClick: () => state.setState({ tool: name }),
  });

  return (
    <nav className={styles.rail} aria-label="画布工具" data-area="navigation" data-floating>
      <Menu
        title="添加节点"
        side="right"
        open={insertMenu === 'rail'}
        // While a dropped connection waits for its node, the button only cancels that.
        onOpenChange={(open) => state.setState({ insertMenu: open && !insertMenu ? 'rail' : null })}
        trigger={<RailButton icon={Plus} label="添加节点" className={styles.add} />}
        entries={[
          ...insertEntries(editor, null),
          'separator',
          { label: '本地上传', icon: Upload, onSelect: () => uploadFromComputer(editor) },
          { label: '从资产库选择', icon: FolderUp, onSelect: () => pickFromLibrary(editor) },
        ]}
      />
      <hr />
      <RailButton icon={MousePointer2} label="鼠标工具" {...toolButton('select')} />
      <RailButton icon={Hand} label="抓手工具" {...toolButton('pan')} />
      <RailSlot
        icon={Clapperboard}
        label="剪辑"
        aria-expanded={panel === 'edit'}
        onClick={() => toggle('edit')}
      />
      <RailSlot
        icon={LayoutTemplate}
        label="模版"
        aria-expanded={panel === 'template'}
        onClick={() => toggle('template')}
      />
      <RailSlot
        icon={History}
        label="历史"
        aria-expanded={panel === 'history'}
        onClick={() => toggle('history')}
      />
      <hr />
      <RailSlot icon={CircleQuestionMark} label="帮助" disabled />
    </nav>
  );
}

/** Media would overwrite the text of a text card, so a selected one counts as no selection. */
function selectedMediaNodeId({ document }: Editor): string | undefined {
  const node = document.findNode(document.getState().selectedId ?? '');
  return node?.type === 'markdown' ? undefined : node?.id;
}

function uploadFromComputer(editor: Editor) {
  const nodeId = selectedMediaNodeId(editor);
  if (nodeId) editor.media.openLocalPicker(nodeId);
  else void insertNode(editor, 'image');
}

function pickFromLibrary(editor: Editor) {
  const nodeId = selectedMediaNodeId(editor);
  if (nodeId) editor.media.openAssetPicker(nodeId);
  else editor.notify('先选中要换素材的节点，或用「图片」新建一个');
}

interface RailButtonProps extends ComponentProps<'button'> {
  icon: LucideIcon;
  label: string;
}

function RailButton({ icon: Icon, label, className, ...rest }: RailButtonProps) {
  return (
    <Tooltip text={label} side="right">
      <button type="button" {...rest} className={classNames(styles.button, className)} aria-label={label}>
        <Icon aria-hidden />
      </button>
    </Tooltip>
  );
}

/** A button that shows its label below the icon. */
function RailSlot({ icon: Icon, label, ...rest }: RailButtonProps) {
  return (
    <button type="button" {...rest} className={classNames(styles.button, styles.slot)}>
      <Icon aria-hidden />
      {label}
    </button>
  );
}
