import { useRef, useState } from 'react';
import { Button } from '../../ui/Button';
import { onFirstClick } from '../../ui/onFirstClick';
import { StatusLine } from '../../ui/StatusLine';
import { Toolbar, ToolbarItem } from '../../ui/Toolbar';
import { canvasErrorMessage } from '../document/canvasProtocol';
import floating from '../editor/floating.module.css';
import styles from './MultiSelectionToolbar.module.css';

type Action = () => Promise<unknown>;

interface MultiSelectionToolbarProps {
  count: number;
  busy: boolean;
  onGroup: Action;
  onArrange: Action;
  onDelete: Action;
  onSaveToLibrary: Action;
}

/** Runs one action on the selection at a time, and shows the failure of the last one. */
export function MultiSelectionToolbar({ count, busy, ...actions }: MultiSelectionToolbarProps) {
  const [running, setRunning] = useState(false);
  const [error, setError] = useState('');
  // A second click can arrive before the disabled state is rendered.
  const started = useRef(false);

  const run = async (action: Action) => {
    if (started.current) return;
    started.current = true;
    setRunning(true);
    setError('');
    await action().catch((failure) => setError(canvasErrorMessage(failure, '操作失败，请重试')));
    started.current = false;
    setRunning(false);
  };

  const button = (label: string, action: Action, danger = false) => (
    <ToolbarItem>
      <Button
        look="quiet"
        size="small"
        danger={danger}
        disabled={busy || running}
        onClick={onFirstClick(() => run(action))}
      >
        {label}
      </Button>
    </ToolbarItem>
  );

  return (
    <>
      <Toolbar label="多选节点操作" className={floating.pill}>
        <span className={styles.count}>{count} 个节点</span>
        <span className={floating.divider} />
        {button('设为分组', actions.onGroup)}
        {button('整理布局', actions.onArrange)}
        {button('删除', actions.onDelete, true)}
        <span className={floating.divider} />
        {button('保存到资产库', actions.onSaveToLibrary)}
      </Toolbar>
      <StatusLine message={error} tone="error" className={styles.error} />
    </>
  );
}
