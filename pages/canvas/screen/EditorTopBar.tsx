import { ArrowLeft, ChevronDown, MessageSquare, Save, Scan } from 'lucide-react';
import { useState } from 'react';
import { imageRemainingBalance, videoRemainingBalance } from '../../api/AccountSession';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { Logo } from '../../ui/Logo';
import { Menu } from '../../ui/Menu';
import { StatusChip } from '../../ui/StatusChip';
import { Tooltip } from '../../ui/Tooltip';
import { agentHandoff } from '../commands/agentHandoff';
import floating from '../editor/floating.module.css';
import { useEditor } from '../editor/useEditor';
import type { CanvasEditorProps } from './CanvasEditor';
import styles from './EditorTopBar.module.css';
import { formatPoints } from './formatPoints';
import type { ColorModeControl } from './useColorMode';
import { useSelectedWallet } from './useSelectedWallet';

interface EditorTopBarProps
  extends Pick<CanvasEditorProps, 'title' | 'session' | 'onBack' | 'onCreate' | 'onRemove' | 'onOpenAgent'> {
  colorMode: ColorModeControl;
}

export function EditorTopBar({ title, session, colorMode, ...actions }: EditorTopBarProps) {
  const { onBack, onCreate, onRemove, onOpenAgent } = actions;
  const editor = useEditor();
  const { document, drafts, view } = editor;
  const loading = useSelector(document, (state) => state.loading);
  const consumed = formatPoints(useSelector(document, (state) => state.workspace?.total_consumed_credits));
  const [kind, balance] =
    useSelectedWallet() === 'video'
      ? ['视频', videoRemainingBalance(session)]
      : ['图片', imageRemainingBalance(session)];
  const remaining = formatPoints(balance);

  const shownTitle = () =>
    drafts.getState()[document.canvasId]?.title ?? document.getState().workspace?.title ?? title;

  const openAgent = () => {
    try {
      onOpenAgent?.(agentHandoff(editor));
    } catch {
      editor.notify('暂时无法打开 Agent，请稍后重试');
    }
  };

  return (
    <div className={styles.bar} data-floating>
      <div className={floating.pill}>
        <Button look="quiet" size="small" icon={ArrowLeft} onClick={onBack}>
          返回画布
        </Button>
        <span className={floating.divider} />
        <Menu
          title="画布"
          trigger={
            <Button look="quiet" size="small" className={styles.project} aria-label="打开项目菜单">
              <Logo size={18} />
              <ChevronDown aria-hidden size={12} />
            </Button>
          }
          entries={[
            { label: '回到主页', onSelect: onBack },
            { label: '全部画布', onSelect: onBack },
            'separator',
            { label: '创建新画布', onSelect: onCreate },
            'separator',
            {
              label: '跟随系统外观',
              hint: colorMode.followsSystem ? '已开启' : '恢复',
              onSelect: colorMode.followSystem,
            },
            {
              label: '删除画布',
              danger: true,
              onSelect: () => onRemove(shownTitle()),
            },
          ]}
        />
        <TitleField initialTitle={title} />
        {loading && (
          <span className={styles.note}>
            <StatusChip label="保存中" tone="working" bare />
          </span>
        )}
      </div>
      <div className={floating.pill}>
        <Tooltip text={`本画布消耗积分：${consumed}，${kind}剩余积分：${remaining}`} side="bottom">
          <span className={styles.note}>
            ✦ 已用 <b>{consumed}</b> · {kind}剩余 <b>{remaining}</b>
          </span>
        </Tooltip>
        <span className={floating.divider} />
        <Button look="quiet" size="small" icon={Scan} onClick={view.fitView}>
          整理视图
        </Button>
        {onOpenAgent && (
          <Button
            look="quiet"
            size="small"
            icon={MessageSquare}
            aria-label="打开画布对话"
            onClick={openAgent}
          >
            对话
          </Button>
        )}
        <Button look="quiet" size="small" icon={Save} onClick={() => document.flushLayout()}>
          保存
        </Button>
      </div>
    </div>
  );
}

/** A title that the service doesn't have yet stays in the field, and says so. */
function TitleField({ initialTitle }: { initialTitle: string }) {
  const { document, drafts, texts } = useEditor();
  const saved = useSelector(document, (state) => state.workspace?.title) ?? initialTitle;
  const unsaved = useSelector(drafts, (all) => all[document.canvasId]?.title);
  const [typed, setTyped] = useState<string | null>(null);
  const [failed, setFailed] = useState(unsaved !== undefined);

  const commit = async () => {
    if (typed === null) return;
    const title = typed.trim() || '未命名画布';
    setTyped(null);
    if (title !== (unsaved ?? saved)) setFailed(!(await texts.saveCanvasTitle(title)));
  };

  return (
    <>
      <input
        className={classNames(floating.field, styles.title)}
        aria-label="画布名称"
        placeholder="未命名画布"
        value={typed ?? unsaved ?? saved}
        onChange={(event) => setTyped(event.currentTarget.value)}
        onBlur={commit}
        onKeyDown={(event) =>
          event.key === 'Enter' && !event.nativeEvent.isComposing && event.currentTarget.blur()
        }
      />
      {failed && unsaved !== undefined && (
        <span className={styles.note}>
          <StatusChip label="未保存" tone="warning" />
        </span>
      )}
    </>
  );
}
