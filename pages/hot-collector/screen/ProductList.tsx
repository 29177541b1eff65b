import { ChevronDown, Image, LoaderCircle } from 'lucide-react';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { EmptyState } from '../../ui/EmptyState';
import { Menu } from '../../ui/Menu';
import { Pager } from '../../ui/Pager';
import motion from '../../ui/turning.module.css';
import { selectedBatch } from '../CollectorState';
import { batchSyncText } from '../collectorTexts';
import { SIGN_IN_FIRST } from '../HotCollectorClient';
import { pageCountOf } from '../readLibrary';
import type { CollectorProps, RemovingProps } from './CollectorProps';
import styles from './ProductList.module.css';
import { ProductTable } from './ProductTable';
import { pagerItems } from './pagerItems';

export function ProductList({ collector, state, onRemove }: RemovingProps) {
  const { status, total, page, filter } = state;
  const isCounted = state.products.length > 0 || (state.running === 0 && !state.loadFailed);
  const pageCount = pageCountOf(total);
  const batch = selectedBatch(state);
  const direction = filter.sortOrder === 'asc' ? ' · 升序' : ' · 降序';
  const conversionSort = {
    label: `转化率${filter.sortBy === 'conversion_rate' ? direction : ''}`,
    onSelect: () => collector.toggleSort('conversion_rate'),
  };

  return (
    <section className={styles.list} aria-label="商品列表">
      <div className={styles.head}>
        <h2>商品列表</h2>
        <p role="status" className={styles.status}>
          <span data-tone={status.tone}>{status.text}</span>{' '}
          {batch && (
            <span data-tone={batch.cloudSyncStatus === 'failed' ? 'error' : 'neutral'}>
              {batchSyncText(batch)}
            </span>
          )}
        </p>
        <span className={styles.count}>{isCounted && `共 ${total} 条 · `}可排序</span>
        <Menu
          align="end"
          entries={[conversionSort]}
          trigger={
            <Button look="quiet" size="small">
              更多排序
              <ChevronDown size={14} aria-hidden />
            </Button>
          }
        />
      </div>
      {state.products.length === 0 ? (
        <CollectorEmptyState collector={collector} state={state} />
      ) : (
        <>
          <ProductTable collector={collector} state={state} onRemove={onRemove} />
          <Pager
            page={page}
            pageCount={pageCount}
            entries={pagerItems(page, pageCount)}
            summary={`共 ${total} 条，当前第 ${page} / ${pageCount} 页`}
            disabled={state.running > 0}
            onChange={(next) => collector.loadCollector(next)}
          />
        </>
      )}
    </section>
  );
}

function CollectorEmptyState({ collector, state }: CollectorProps) {
  const empty = (title: string, text: string, loading = false) => (
    <EmptyState
      className={classNames(styles.empty, loading && motion.turning)}
      icon={loading ? LoaderCircle : Image}
      title={title}
      text={text}
    />
  );
  if (!collector.isLoggedIn) return empty(SIGN_IN_FIRST, '登录后查看你的爆款库。');
  if (state.running > 0) return empty('正在加载爆款库', '正在读取采集批次和商品明细。', true);
  if (state.loadFailed) return empty('暂时无法读取爆款库', '请点击刷新重试；若仍失败，请重启软件。');
  return empty('暂无爆款商品数据', '请用浏览器插件采集榜单。');
}
