import { History, RefreshCw } from 'lucide-react';
import { useDeferredValue, useEffect, useMemo, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { useShown } from '../../base/shown';
import { useSelector } from '../../base/useSelector';
import { withoutSummaries } from '../../tasks/records/GenerationTask';
import { useTasks } from '../../tasks/records/useTasks';
import { canReplayTask } from '../../tasks/replay/canReplayTask';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { ImagePreviewDialog } from '../../ui/ImagePreviewDialog';
import { ListEnd } from '../../ui/ListEnd';
import { Page } from '../../ui/Page';
import { PageHeader } from '../../ui/PageHeader';
import { PictureWall } from '../../ui/PictureWall';
import { StatusLine } from '../../ui/StatusLine';
import type { Message } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';
import { HistoryCard } from './HistoryCard';
import { type HistoryEntry, historyEntries } from './HistoryEntry';
import styles from './HistoryPage.module.css';
import { HistoryStore } from './HistoryStore';
import { historyFrame, knownHistoryFrame } from './historyFrame';

interface HistoryPageProps {
  title: string;
  businessMode: BusinessMode;
  apiClient: ApiClient;
  session: AccountSession;
}

/** Local tasks and the service's history as cards, from which results are saved again or one image is redone. */
export function HistoryPage({ title, businessMode, apiClient, session }: HistoryPageProps) {
  const { access_token, actor_user_id, actor_user_name } = session;
  const store = useMemo(
    () => new HistoryStore(apiClient, { access_token, actor_user_id, actor_user_name }, businessMode),
    [apiClient, access_token, actor_user_id, actor_user_name, businessMode],
  );
  useEffect(() => {
    store.start();
    return () => store.stop();
  }, [store]);
  const shown = useShown();
  useEffect(() => {
    if (shown) void store.refreshHistory();
  }, [store, shown]);

  const { serverEntries, nextOffset, readSince, refreshNotice, notice, savingKeys, redoKey, dismissedKeys } =
    useSelector(store);
  const tasks = useDeferredValue(
    useTasks((all) => withoutSummaries(all.filter((task) => task.businessMode === businessMode))),
  );
  const [preview, setPreview] = useState<{ entry: HistoryEntry; index: number }>();
  const openPreview = useHandler((entry: HistoryEntry, index: number) => setPreview({ entry, index }));
  const entries = useMemo(
    () => historyEntries(tasks, serverEntries, readSince),
    [tasks, serverEntries, readSince],
  );
  const visible = useMemo(
    () => entries.filter(({ key }) => !dismissedKeys.includes(key)),
    [entries, dismissedKeys],
  );
  const dismissedCount = entries.length - visible.length;
  const canRedo = ({ task, images, offersRedo }: HistoryEntry) =>
    offersRedo && images.length > 0 ? task !== undefined && canReplayTask(task, tasks) : undefined;

  return (
    <Page className={styles.page}>
      <PageHeader
        title={title === '历史结果' ? '历史记录' : title}
        subtitle={businessMode === 'crossBorder' ? '仅显示跨境工作区生成记录。' : '仅显示国内电商生成记录。'}
      >
        <span className={refreshNotice.tone === 'warning' ? styles.warning : styles.note}>
          {refreshNotice.text}
        </span>
        {dismissedCount > 0 && (
          <Button look="quiet" onClick={store.restoreDismissed}>
            恢复已关闭的卡片（{dismissedCount}）
          </Button>
        )}
        <Button icon={RefreshCw} onClick={store.refreshHistory}>
          刷新状态
        </Button>
      </PageHeader>
      <HiddenHeading level={2}>历史结果</HiddenHeading>
      <StatusLine message={notice} />
      {visible.length === 0 && (
        <EmptyState
          alone
          icon={History}
          title={
            entries.length > 0
              ? '卡片已从当前页面收起，可点击上方恢复。'
              : emptyTitle(refreshNotice, nextOffset > 0)
          }
        />
      )}
      {visible.length > 0 && (
        <div className={styles.wall}>
          <PictureWall
            label="历史结果"
            items={visible}
            keyOf={({ key }) => key}
            ratioOf={knownHistoryFrame}
            frameOf={historyFrame}
            captionHeight={56}
            columnWidth={190}
            maxColumns={6}
            view={businessMode}
            onNearEnd={nextOffset > 0 ? store.loadMore : undefined}
          >
            {(entry, ratio) => (
              <HistoryCard
                entry={entry}
                ratio={ratio}
                canRedo={canRedo(entry)}
                isSaving={savingKeys.includes(entry.key)}
                isRedoing={redoKey === entry.key}
                isRedoBlocked={redoKey !== '' || !access_token}
                onPreview={openPreview}
                onRedo={store.redoSingleImage}
                onSave={store.resaveEntry}
                onDismiss={store.dismiss}
              />
            )}
          </PictureWall>
        </div>
      )}
      {visible.length === 0 && nextOffset > 0 && (
        // Each refresh tries again.
        <ListEnd key={`${nextOffset} ${refreshNotice.text}`} onReach={store.loadMore}>
          正在读取更早的记录…
        </ListEnd>
      )}
      {preview && shown && (
        <ImagePreviewDialog
          label="历史结果预览"
          title={preview.entry.title}
          images={preview.entry.images}
          index={preview.index}
          onIndexChange={(index) => setPreview({ ...preview, index })}
          onClose={() => setPreview(undefined)}
        />
      )}
    </Page>
  );
}

function emptyTitle({ text, tone }: Message, hasMore: boolean): string {
  if (tone === 'warning') return '未能读取历史记录';
  return !text || hasMore ? '正在读取…' : '暂无记录。提交任务后会在这里显示实时状态。';
}
