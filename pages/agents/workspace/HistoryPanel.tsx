import { Plus } from 'lucide-react';
import { useState } from 'react';
import { useSelector } from '../../base/useSelector';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { Button } from '../../ui/Button';
import type { PanelProps } from './AgentWorkspaceView';
import styles from './HistoryPanel.module.css';

export function HistoryPanel({ state, isPreview, onChosen }: PanelProps & { onChosen(): void }) {
  const ids = useSelector(state, (view) => view.conversations.map(({ id }) => id));
  const titles = useSelector(state, (view) => view.conversations.map(({ title }) => title));
  const activeId = useSelector(state, (view) => view.activeId);
  // There is always a conversation once the list has been read.
  const isLoading = useSelector(state, (view) => view.conversations.length === 0 && !view.error.text);
  const [isCreating, setCreating] = useState(false);

  async function create() {
    onChosen();
    setCreating(true);
    await withMinimumDuration(state.create());
    setCreating(false);
  }

  return (
    <div className={styles.panel}>
      <div className={styles.brand}>
        <b>Vessa Agent</b>
        <small>你的连续创作空间</small>
      </div>
      <Button icon={Plus} className={styles.create} busy={isCreating} onClick={create}>
        新建对话
      </Button>
      <small className={styles.label}>最近对话</small>
      <nav aria-label="对话历史" className={styles.list}>
        {isLoading && <small role="status">正在读取对话…</small>}
        {ids.map((id, index) => (
          <button
            key={id}
            type="button"
            aria-current={id === activeId || undefined}
            onClick={() => {
              state.setActiveId(id);
              onChosen();
            }}
          >
            {titles[index]}
          </button>
        ))}
      </nav>
      <div className={styles.kept}>
        <p>{isPreview ? '预览记录保存在本机' : '对话按登录账号保存'}</p>
        <small>{isPreview ? '预览记录与正式账号分开保存' : '断线后可恢复记录和执行进度'}</small>
      </div>
    </div>
  );
}
