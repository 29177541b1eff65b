import { Plus, Workflow } from 'lucide-react';
import { useCallback, useRef } from 'react';
import type { CanvasListItem } from '../../../contracts/canvas/CanvasDocument';
import { useLoadWhenShown } from '../../base/useLoadWhenShown';
import { useSelector } from '../../base/useSelector';
import { useTick } from '../../base/useTick';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { onFirstClick } from '../../ui/onFirstClick';
import { Picture } from '../../ui/Picture';
import { StatusLine } from '../../ui/StatusLine';
import styles from './CanvasList.module.css';
import { type CanvasListStore, CREATE_KEY, UNTITLED_CANVAS } from './createCanvasList';
import { formatRelativeTime } from './formatRelativeTime';

const PLACEHOLDERS = [1, 2, 3, 4, 5];

/** The account's canvases, which it loads once each time that it is mounted, and again after a failure. */
export function CanvasList({ list }: { list: CanvasListStore }) {
  const { items, cutAt, loading, loadFailed, error, busyKey } = useSelector(list);
  const isLoaded = useRef(false);
  const load = useCallback(async () => {
    if (!isLoaded.current || list.getState().loadFailed) isLoaded.current = await list.load();
    return isLoaded.current;
  }, [list]);
  useLoadWhenShown(load);
  // Their ages grow.
  useTick(60_000);
  return (
    <section className={styles.section} aria-label="我的创作" aria-busy={loading}>
      <HiddenHeading level={2}>我的创作</HiddenHeading>
      <StatusLine message={error} tone="error" className={styles.error} />
      {!loading && items.length === 0 ? (
        <EmptyState
          icon={Workflow}
          title={loadFailed ? '未能读取画布列表' : '还没有画布，点「新建」开始。'}
          action={loadFailed && <Button onClick={load}>刷新</Button>}
          alone
          className={styles.empty}
        />
      ) : (
        <ul className={styles.grid}>
          {loading && PLACEHOLDERS.map((key) => <li key={key} className={styles.placeholder} aria-hidden />)}
          {items.map((item) => (
            <CanvasCard key={item.id} item={item} list={list} isBusy={busyKey === item.id} />
          ))}
        </ul>
      )}
      <div className={styles.foot}>
        {cutAt > 0 && <p>最多列出最近更新的 {cutAt} 个画布，更早的仍保存在云端</p>}
        <Button look="strong" icon={Plus} busy={busyKey === CREATE_KEY} busyText="新建" onClick={list.create}>
          新建
        </Button>
      </div>
    </section>
  );
}

function CanvasCard({
  item,
  list,
  isBusy,
}: {
  item: CanvasListItem;
  list: CanvasListStore;
  isBusy: boolean;
}) {
  const title = item.title || UNTITLED_CANVAS;
  const facts = [`${item.node_count} 个节点`, formatRelativeTime(item.updated_at)].filter(Boolean);
  return (
    <li>
      <button
        type="button"
        className={styles.cover}
        aria-label={`打开画布：${title}`}
        onClick={() => list.open(item)}
      >
        <Picture
          src={item.cover_preview_url}
          alt={item.title || '画布封面'}
          icon={Workflow}
          ratio="24 / 13"
          lazy
        />
      </button>
      <div className={styles.facts}>
        <div>
          <b>{title}</b>
          <p>{facts.join(' · ')}</p>
        </div>
        <Button
          look="quiet"
          size="small"
          aria-description={title}
          disabled={isBusy}
          onClick={onFirstClick(() => list.duplicate(item.id))}
        >
          复制
        </Button>
        <Button
          look="quiet"
          size="small"
          danger
          aria-description={title}
          disabled={isBusy}
          onClick={() => list.askToRemove(item)}
        >
          删除
        </Button>
      </div>
    </li>
  );
}
