import { ListChecks, Minus, Plus } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { useSelector } from '../../base/useSelector';
import type { LocalAssetItem } from '../../library/localAssets';
import { useAssetLibrary } from '../../library/useAssetLibrary';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { IconButton } from '../../ui/IconButton';
import { ListEnd } from '../../ui/ListEnd';
import { Ring } from '../../ui/Ring';
import select from '../../ui/Select.module.css';
import { Tabs } from '../../ui/Tabs';
import { MediaPreviewDialog } from '../media/MediaPreviewDialog';
import { createHistoryBatch, type HistoryActions } from './createHistoryBatch';
import { FloatingPanel, PanelMessage } from './FloatingPanel';
import styles from './HistoryAssetsPanel.module.css';
import { HistoryBatchBar } from './HistoryBatchBar';
import { HistoryDayGrid } from './HistoryDayGrid';
import { groupByDay, type HistorySort, sortHistory } from './historyDays';

const PAGE_SIZE = 48;
/** Thumbnail zoom in percent, by the number of columns. */
const ZOOM_BY_COLUMNS: Record<number, number> = { 4: 75, 3: 100, 2: 150, 1: 200 };
const TABS = [
  { value: 'image', label: '图片历史' },
  { value: 'video', label: '视频历史' },
];

interface HistoryAssetsPanelProps extends HistoryActions {
  onClose: () => void;
}

/** Generated and imported media by day, to put on the canvas or to download. */
export function HistoryAssetsPanel({ onClose, ...actions }: HistoryAssetsPanelProps) {
  const library = useAssetLibrary();
  const [tab, setTab] = useState('image');
  const [sort, setSort] = useState<HistorySort>('newest');
  const [columns, setColumns] = useState(3);
  const [visibleCount, setVisibleCount] = useState(PAGE_SIZE);
  const [viewed, setViewed] = useState<LocalAssetItem | null>(null);

  const open = useRef(true);
  useEffect(() => {
    open.current = true;
    return () => {
      open.current = false;
    };
  }, []);
  const [isSameAccount] = useState(() => makeScopeGuard());
  const [batch] = useState(() => createHistoryBatch(actions, () => open.current && isSameAccount()));
  const { batchMode, running, message, failed } = useSelector(batch);
  const switched = !isSameAccount();
  const locked = switched || running !== null;
  const alert = switched ? '账号已切换，请关闭后重新打开历史记录' : message || library.error;

  // The panel sorts and groups the whole library.
  const { assets, isComplete } = library;
  // After each render, since one follows each page and the end of a failure.
  useEffect(() => {
    if (!isComplete && !library.error) library.loadMore();
  });

  // Sorting after each page would take a time that grows with the square of the library.
  const [listed, setListed] = useState(assets);
  const hasDoubled = assets.length >= 2 * listed.length;
  if (listed !== assets && (isComplete || hasDoubled)) setListed(assets);
  const sorted = useMemo(
    () => sortHistory([...library.results, ...listed], tab, sort),
    [library.results, listed, tab, sort],
  );
  const days = useMemo(() => groupByDay(sorted, visibleCount), [sorted, visibleCount]);
  const hasMore = visibleCount < sorted.length;

  return (
    <FloatingPanel
      title="历史记录"
      closeLabel="关闭历史记录"
      onClose={onClose}
      aside={
        <Button
          look="quiet"
          size="small"
          icon={ListChecks}
          className={styles.mode}
          aria-pressed={batchMode}
          disabled={locked || library.loading}
          onClick={() => batch.setBatchMode(!batchMode)}
        >
          批量选择
        </Button>
      }
    >
      <Tabs
        label="历史类型"
        tabs={TABS.map((each) => ({ ...each, disabled: locked }))}
        value={tab}
        onChange={(next) => {
          setTab(next);
          setVisibleCount(PAGE_SIZE);
          batch.clear();
        }}
      >
        <div className={styles.view}>
          <select
            className={classNames(select.select, styles.sort)}
            aria-label="历史排序"
            value={sort}
            disabled={locked}
            onChange={(event) => {
              setSort(event.currentTarget.value as HistorySort);
              setVisibleCount(PAGE_SIZE);
            }}
          >
            <option value="newest">最新优先</option>
            <option value="oldest">最早优先</option>
          </select>
          <IconButton
            size="small"
            icon={Minus}
            label="缩小缩略图"
            disabled={columns === 4}
            onClick={() => setColumns(columns + 1)}
          />
          <span>{ZOOM_BY_COLUMNS[columns]}%</span>
          <IconButton
            size="small"
            icon={Plus}
            label="放大缩略图"
            disabled={columns === 1}
            onClick={() => setColumns(columns - 1)}
          />
        </div>
        {alert && (
          <div className={styles.alert} role="alert">
            <span>{alert}</span>
            {!switched && failed && (
              <Button size="small" onClick={() => batch.run(failed.action, failed.assets)}>
                重试失败项
              </Button>
            )}
            {!switched && !failed && library.error && (
              <Button size="small" disabled={library.loading} onClick={library.refresh}>
                重新加载
              </Button>
            )}
          </div>
        )}
        {/* The key scrolls a new list to its top. */}
        <div key={`${tab} ${sort}`} className={styles.days}>
          {days.map((day) => (
            <HistoryDayGrid
              key={day.day}
              {...day}
              columns={columns}
              batch={batch}
              locked={locked}
              onView={setViewed}
            />
          ))}
          {library.loading ? (
            <PanelMessage>
              <Ring />
              加载中…
            </PanelMessage>
          ) : days.length === 0 ? (
            !library.error && <PanelMessage>暂无历史记录</PanelMessage>
          ) : (
            <ListEnd key={visibleCount} onReach={() => hasMore && setVisibleCount(visibleCount + PAGE_SIZE)}>
              {hasMore ? '滚动加载更多' : '没有更多了'}
            </ListEnd>
          )}
        </div>
      </Tabs>
      <HistoryBatchBar batch={batch} assets={sorted} locked={locked} />
      {viewed && (
        <MediaPreviewDialog
          url={viewed.previewUrl || viewed.url}
          kind={viewed.kind === 'video' ? 'video' : 'image'}
          onClose={() => setViewed(null)}
        />
      )}
    </FloatingPanel>
  );
}
